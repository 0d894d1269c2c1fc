/*
 * Answers the search fields and code lists of the land and tax forms. Searches turn their source
 * into entries of code, name and plain name, rank them against the typed text, and map the hits
 * back to the field names that the forms store. Where a list lacks a code, one of the right length
 * is accepted as typed. The code lists at the end are handed over whole, without a search.
 */
import { type CadastralArea, cadastralArea, cadastralAreas } from '../../core/data/cadastralAreas.ts'
import { districtNames } from '../../fields/data/districts.ts'
import { latinise, ownedWhere, t } from '../../platform/data.ts'
import { answer, getsSamples } from '../../platform/server.ts'
import { CodeListsApi } from '../data/realEstates.ts'
import { exemptions, forestTypes, legalRelationships, taxOffices } from '../data/tables/codeLists.ts'
import { buildingKinds, unitKinds } from '../data/tables/taxRates.ts'
import { SearchesApi, TaxesApi } from '../data/taxes.ts'

const MOST = 30

/**
 * One shape for offices, municipalities and cadastral areas, so that a single search serves them.
 */
interface Entry {
  code: string
  name: string
  /** The name without accents and capitals. */
  plain: string
}
const entry = (code: string, name: string): Entry => ({ code, name, plain: latinise(name) })

/** Those whose code or name holds the text: first what is named so, then what begins with it. */
function found(entries: readonly Entry[], search: string, most = MOST): Entry[] {
  // An empty search matches every entry with equal rank, so it gives the beginning of the list as
  // it stands.
  const wanted = latinise(search.trim())
  const rank = ({ code, plain }: Entry) => {
    // A name may be followed by a bracket that tells it from its namesakes. For "lhota", "Lhota
    // (Jihlava)" comes first, then "Lhotka", then "Horní Lhota".
    if (code === wanted || plain === wanted || plain.startsWith(`${wanted} (`)) return 0
    return plain.startsWith(wanted) ? 1 : 2
  }
  // Sorting is stable, so entries of equal rank keep the order of their list. A negative limit
  // gives all hits.
  return entries
    .filter(({ code, plain }) => code.startsWith(wanted) || plain.includes(wanted))
    .map(each => ({ each, rank: rank(each) }))
    .sort((one, other) => one.rank - other.rank)
    .slice(0, most > 0 ? most : undefined)
    .map(({ each }) => each)
}

/** A typed code will do where no entry has it: a list may be missing, or older than the thing itself. */
function foundOrTyped(entries: readonly Entry[], search: string, code: RegExp, name: string): Entry[] {
  const hits = found(entries, search)
  const typed = search.trim()
  // The pattern has to cover the whole text, or half a code would pass. With three digits asked
  // for, "999" without a hit becomes an entry named by the label and 999, while "99" gives
  // nothing.
  return hits.length || !code.test(typed) ? hits : [entry(typed, `${t(name)} ${typed}`)]
}

answer(SearchesApi.searchRegionOffices, ({ search }) => {
  const offices = taxOffices.map(({ c_ufo, nazu_ufo }) => entry(c_ufo, nazu_ufo))
  const hits = foundOrTyped(offices, search, /^\d{3}$/, 'rentals.tax.fields.regionOffice')
  return hits.map(({ code, name }) => ({ item: { c_ufo: code, nazu_ufo: name } }))
})

answer(SearchesApi.searchDistrictOffices, ({ search, regionOffice }) => {
  // Without samples the list is empty, and only a typed code of four digits gives a result.
  const offices = getsSamples() ? taxOffices.filter(({ c_ufo }) => c_ufo === regionOffice) : []
  const workplaces = offices
    .flatMap(office => Object.entries(office.workplaces))
    .map(([code, name]) => entry(code, name))
  const hits = foundOrTyped(workplaces, search, /^\d{4}$/, 'rentals.tax.fields.districtOffice')
  return hits.map(({ code, name }) => ({ item: { c_pracufo: code, nazu_pracufo: name } }))
})

answer(SearchesApi.searchMunicipalities, ({ search }) => {
  // A municipality can have several cadastral areas; the map keeps it once for each code.
  const names = new Map(cadastralAreas().map(({ c_obce, obec_okres }) => [c_obce, obec_okres]))
  const municipalities = [...names].map(([code, name]) => entry(code, name))
  const hits = foundOrTyped(municipalities, search, /^\d{6}$/, 'rentals.tax.fields.municipality')
  return hits.map(({ code, name }) => ({ item: { c_obce: code, obec_okres: name } }))
})

/**
 * The areas bring their plain names along, so the long list isn't latinised anew at each search.
 */
const areaEntry = ({ c_katuz: code, n_katuz: name, plain }: CadastralArea): Entry => ({ code, name, plain })

/** The cadastral areas that the farm's fields lie in on a day. */
function areasOfFields(day: Date): Entry[] {
  // A field archived after the day still counts, since it was in use on that day.
  const standing = { $or: [{ archived: null }, { archived: { $gt: day } }] }
  return [...districtNames(ownedWhere(standing))].map(([code, name]) => entry(code, name))
}

answer(SearchesApi.searchCadastralAreas, ({ search, onlyInFields, limit, validIn }) => {
  const all = onlyInFields ? [] : cadastralAreas()
  // whoever has typed nothing yet most likely means one of his own
  const own = all.length && search.trim() ? [] : areasOfFields(validIn ?? new Date())
  // With nothing typed, the farm's own areas are searched, or the full list if it has none. With
  // onlyInFields there is no full list to fall back on, so a farm without fields gets no hits. A
  // limit of 0 means the usual number.
  const hits = found(own.length ? own : all.map(areaEntry), search, limit || MOST)
  const typed = search.trim()
  // it gets no name here: that would be stored with the land
  if (!hits.length && !onlyInFields && /^\d{6}$/.test(typed)) hits.push(entry(typed, ''))
  return hits.map(({ code, name }) => ({ item: { c_katuz: code, n_katuz: name } }))
})

answer(SearchesApi.getCadastralAreaByCode, ({ code }) => {
  // An unknown code gives no item, unlike in the search above, where six digits are enough.
  const area = cadastralArea(code)
  return area && { item: { c_katuz: code, n_katuz: area.n_katuz } }
})

// The code is given twice: as the key of the choice, and inside the item under the name that is
// stored.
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

// The last two columns are missing in some rows and become empty text, so that the item has text
// in both.
answer(TaxesApi.getLiberationReasons, () =>
  exemptions.map(([code, k_dnedane, text50, paragraf, pism_par = '', rozd_pism = '']) => ({
    code: String(code),
    item: { k_dnedane, text50, paragraf, pism_par, rozd_pism },
  })),
)
