import { cadastralArea, cadastralAreas } from '../../cadastre/data/tables/cadastralAreas.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { latinise, ownedWhere, t } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { CodeListsApi } from '../data/realEstates.ts'
import { exemptions, forestTypes, legalRelationships, taxOffices } from '../data/tables/codeLists.ts'
import { buildingKinds, unitKinds } from '../data/tables/taxRates.ts'
import { SearchesApi, TaxesApi } from '../data/taxes.ts'

const MOST = 30

/** Those whose code or name holds the text; names that begin with it come first. */
function found<Item>(items: readonly Item[], search: string, code: keyof Item, name: keyof Item, most = MOST) {
  const wanted = latinise(search.trim())
  const nameOf = (item: Item) => latinise(String(item[name]))
  const place = (item: Item) => (String(item[code]) === wanted ? 0 : nameOf(item).indexOf(wanted))
  return items
    .filter(item => String(item[code]).startsWith(wanted) || nameOf(item).includes(wanted))
    .sort((one, other) => Number(place(one) > 0) - Number(place(other) > 0))
    .slice(0, most > 0 ? most : undefined)
    .map(item => ({ item }))
}

answer(SearchesApi.searchRegionOffices, ({ search }) => found(taxOffices, search, 'c_ufo', 'nazu_ufo'))

answer(SearchesApi.searchDistrictOffices, ({ search, regionOffice }) => {
  const offices = taxOffices.filter(({ c_ufo }) => c_ufo === regionOffice)
  const workplaces = offices.flatMap(office => Object.entries(office.workplaces))
  const rows = workplaces.map(([c_pracufo, nazu_pracufo]) => ({ c_pracufo, nazu_pracufo }))
  return found(rows, search, 'c_pracufo', 'nazu_pracufo')
})

const municipalities = [...new Map(cadastralAreas.map(area => [area.c_obce, area])).values()]
answer(SearchesApi.searchMunicipalities, ({ search }) => found(municipalities, search, 'c_obce', 'obec_okres'))

/** Codes of the cadastral areas that the farm's fields lie in on a day. */
function areasOfFields(day: Date): Set<string> {
  const standing = { $or: [{ archived: null }, { archived: { $gt: day } }] }
  const codes = Fields.distinct('land_area.district.KUKOD', ownedWhere(standing))
  return new Set(codes.map(String))
}

answer(SearchesApi.searchCadastralAreas, ({ search, onlyInFields, limit, validIn }) => {
  const own = onlyInFields ? areasOfFields(validIn ?? new Date()) : undefined
  const areas = own ? cadastralAreas.filter(({ c_katuz }) => own.has(c_katuz)) : cadastralAreas
  const listed = found(areas, search, 'c_katuz', 'n_katuz', limit || MOST)
  // a farm may lie where our list has nothing yet
  const isCode = !own && !listed.length && /^\d{6}$/.test(search.trim())
  return isCode ? [{ item: { c_katuz: search.trim(), n_katuz: t('rentals.estate.cadastralArea') } }] : listed
})

answer(SearchesApi.getCadastralAreaByCode, ({ code }) => {
  const item = cadastralArea(code)
  return item && { item }
})

answer(CodeListsApi.getLegalRelationships, () =>
  Object.entries(legalRelationships).map(([pravvz, naz_pravvz]) => ({ code: pravvz, item: { pravvz, naz_pravvz } })),
)
answer(CodeListsApi.getBuildingCodes, () =>
  Object.entries(buildingKinds).map(([code, { name }]) => ({ code, item: { k_stavby: code, naz_stavby: name } })),
)
answer(CodeListsApi.getUnitCodes, () =>
  Object.entries(unitKinds).map(([code, { name }]) => ({ code, item: { k_jednotky: code, naz_jednotky: name } })),
)
answer(CodeListsApi.getForestTypes, () => forestTypes.map(code => ({ code, item: { kod_slt: code } })))

answer(TaxesApi.getLiberationReasons, () =>
  exemptions.map(([code, k_dnedane, text50, paragraf, pism_par = '', rozd_pism = '']) => ({
    code: String(code),
    item: { k_dnedane, text50, paragraf, pism_par, rozd_pism },
  })),
)
