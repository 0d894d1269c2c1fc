import { as, date, flag, free, list, method, number, record, text, whole } from '../../platform/data.ts'
import { buildingTaxOf, type TaxBuilding } from './buildingTax.ts'
import { buildingLandTax, type TaxCadastralArea, TaxCalculationHelper, type TaxLandType } from './landTax.ts'
import { RentalPlatSchema } from './schemas/rentals.ts'

const said = (length = 200) => text().max(length).default('')

/** The head of a return: who pays, to which office, who wrote and who signs it. */
export const TaxReturnSchema = record({
  /** Codes of the regional office and of its workplace. */
  regionOffice: text().max(10),
  districtOffice: said(10),
  taxPeriod: whole().min(1993).max(2100),
  bankAccountNumber: said(20),
  bankAccountNumberPrefix: said(10),
  bankCode: said(10),
  bankAccountNumber2: said(20),
  bankAccountNumberPrefix2: said(10),
  bankCode2: said(10),
  phone: said(50),
  email: said(),
  /** The municipality's code. */
  municipality: said(20),
  street: said(),
  streetNumber: said(20),
  orientationNumber: said(20),
  firstName: said(),
  lastName: said(),
  birthName: said(),
  vat: said(20),
  cid: said(20),
  dataBox: said(20),
  degree: said(50),
  companyName: said(),
  pin: said(20),
  /** A natural or a legal person. */
  personType: text().allowed(['F', 'P']),
  totalLandTax: number().default(0),
  totalUnitTax: number().default(0),
  totalTax: number().default(0),
  authorFirstName: said(),
  authorLastName: said(),
  authorPhone: said(50),
  authorEmail: said(),
  signatoryFirstName: said(),
  signatoryLastName: said(),
  signatoryBirthday: said(20),
  signatoryCompany: said(),
  signatoryCompanyCid: said(20),
  signatoryType: said(20),
  /** Whoever farms pays later in the year. */
  agriculturalProduction: text().allowed(['A', 'N']).default('N'),
})
export type TaxReturn = ReturnType<typeof TaxReturnSchema.clean>

export interface LiberationReason {
  code: string
  item: {
    /** Land, buildings, or both. */
    k_dnedane: '1' | '2' | '3'
    text50: string
    paragraf: string
    pism_par: string
    rozd_pism: string
  }
}

/** What a kind of land costs, with all of its parcels. */
export const landFigures = (land: TaxLandType) =>
  TaxCalculationHelper.recalculateLandCalculation(
    [{ landTypes: [land.type === 'F' ? { ...land, coefficientF: buildingLandTax(land) } : land] }],
    { cadastralAreaIndex: 0, landTypeIndex: 0 },
  )

export const landTypesOf = ({ landTypes }: TaxCadastralArea): TaxLandType[] => Object.values(landTypes)

/** Kč for all land, all buildings, and both. */
export function taxTotals(areas: readonly TaxCadastralArea[], buildings: readonly TaxBuilding[]) {
  const sum = (taxes: readonly number[]) => taxes.reduce((total, tax) => total + tax, 0)
  const totalLandTax = sum(areas.flatMap(landTypesOf).map(land => landFigures(land).totalLandTax))
  const totalUnitTax = sum(buildings.map(building => buildingTaxOf(building).totalTax))
  return { totalLandTax, totalUnitTax, totalTax: totalLandTax + totalUnitTax }
}

const seeing = { may: 'real_estates.view', on: 'server' } as const

export const TaxesApi = {
  /** The farm, as the head of a return names it. */
  getTaxpayer: method('Orvana_Rentals_GetTaxpayer', { args: [], ...seeing, gives: as<Partial<TaxReturn>>() }),
  getPlatsForTaxReturn: method('Orvana_Rentals_GetPlatsForTaxReturn', {
    args: [TaxReturnSchema.pick('regionOffice', 'taxPeriod')],
    ...seeing,
    gives: as<TaxCadastralArea[]>(),
  }),
  getBuildingsForTaxReturn: method('Orvana_Rentals_GetBuildingsForTaxReturn', {
    // without a year the rates are this year's
    args: [record({ regionOffice: said(10), taxPeriod: whole().min(1993).max(2100).optional() })],
    ...seeing,
    gives: as<TaxBuilding[]>(),
  }),
  /** What one leased parcel costs, in the form of a return. */
  getTaxReturnForPlat: method('Orvana_Rentals_GetTaxReturnForPlat', {
    args: [record({ plat: RentalPlatSchema })],
    clean: true,
    ...seeing,
    gives: as<Record<string, TaxCadastralArea>>(),
  }),
  getLiberationReasons: method('Orvana_Rentals_GetLiberationReasons', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<LiberationReason[]>(),
  }),
  /** Gives the XML of the return. */
  generateTaxReturn: method('Orvana_Rentals_GenerateTaxReturn', {
    args: [
      record({
        taxReturn: TaxReturnSchema,
        plats: list(free<TaxCadastralArea>()).max(2000),
        buildings: list(free<TaxBuilding>()).max(2000),
      }),
    ],
    clean: true,
    ...seeing,
    on: 'reader',
    gives: as<string>(),
  }),
}

/** A result of a search in the nation's code lists: the register's own row. */
interface Found<Item> {
  item: Item
}
/** An area that isn't listed has its code alone. */
export type FoundArea = Found<{ c_katuz: string; n_katuz: string }>
const search = text().max(200).default('')

export const SearchesApi = {
  searchRegionOffices: method('Orvana_Rentals_SearchRegionOffices', {
    args: [record({ search })],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<Found<{ c_ufo: string; nazu_ufo: string }>[]>(),
  }),
  searchDistrictOffices: method('Orvana_Rentals_SearchDistrictOffices', {
    args: [record({ search, regionOffice: text().max(10).optional() })],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<Found<{ c_pracufo: string; nazu_pracufo: string }>[]>(),
  }),
  searchMunicipalities: method('Orvana_Rentals_SearchMunicipalities', {
    args: [record({ search })],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<Found<{ c_obce: string; obec_okres: string }>[]>(),
  }),
  searchCadastralAreas: method('Orvana_Rentals_SearchCadastralAreas', {
    args: [
      record({
        search,
        /** Only where the farm has fields, on a day. */
        onlyInFields: flag().default(false),
        limit: whole().max(1000).optional(),
        validIn: date().optional(),
      }),
    ],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<FoundArea[]>(),
  }),
  getCadastralAreaByCode: method('Orvana_Rentals_GetCadastralAreaByCode', {
    args: [record({ code: text().max(20) })],
    may: 'signedIn',
    on: 'server',
    gives: as<FoundArea | undefined>(),
  }),
}
