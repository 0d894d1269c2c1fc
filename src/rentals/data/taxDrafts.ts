import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { as, collection, free, list, method, number, record, text, whole } from '../../platform/data.ts'
import type { TaxBuilding } from './buildingTax.ts'
import type { TaxCadastralArea, TaxLandType, TaxParcel } from './landTax.ts'
import { landTypesOf, type TaxReturn, TaxReturnSchema } from './taxes.ts'

const said = (length = 200) => text().max(length).optional()
const typed = () => number().optional()
const exemption = { claimForLiberation: said(20), claimForLiberationLastYear: typed() }

/** What somebody has typed over a parcel of the return; null empties what the record says. */
export const ParcelChangeSchema = record({
  _id: text().max(50),
  ...{ plat_code: said(50), legalRelationship: said(20) },
  ...{ overlay_area: typed(), builtArea: typed(), claimForLiberationArea: typed(), ...exemption },
})
export const BuildingChangeSchema = record({
  _id: text().max(50),
  ...{ plat_code: said(50), address_number: said(50), unit_number: said(50), legal_relationship: said(20) },
  ...{ area: typed(), year: typed(), numberOfFloors: typed(), areaForBusiness: typed(), areaRatio: typed() },
  ...exemption,
})
/** What our list of cadastral areas lacks, has wrong, or can't know. */
export const AreaChangeSchema = record({
  _id: text().max(20),
  /** The tax office of an area that isn't listed. */
  regionOffice: said(10),
  /** Mean price of farmland, Kč for a square metre. */
  price: typed(),
  /** By the inhabitants of the municipality. */
  sizeCoefficient: typed(),
  /** The municipality's own: for all but fields and meadows, and since 2025 one for these. */
  localCoefficient: typed(),
  fieldCoefficient: typed(),
})
const HeadChangeSchema = TaxReturnSchema.omit('taxPeriod', 'totalLandTax', 'totalUnitTax', 'totalTax').partial()

type Nullable<T> = { [K in keyof T]?: T[K] | null | undefined }
export type ParcelChange = Nullable<ReturnType<typeof ParcelChangeSchema.clean>> & { _id: string }
export type BuildingChange = Nullable<ReturnType<typeof BuildingChangeSchema.clean>> & { _id: string }
export type AreaChange = Nullable<ReturnType<typeof AreaChangeSchema.clean>> & { _id: string }
export type HeadChange = Nullable<Omit<TaxReturn, 'taxPeriod' | 'totalLandTax' | 'totalUnitTax' | 'totalTax'>>

/** By the records that they belong to. */
type ById<T> = Record<string, T>
export interface Typed {
  head: HeadChange
  parcels: ById<ParcelChange>
  buildings: ById<BuildingChange>
  areas: ById<AreaChange>
}

const { archived: _, ...base } = SchemaDefs.base()
/** What was typed into a farm's return of one year. All else is made anew of what the farm owns. */
export const TaxDrafts = collection(
  'Orvana.TaxReturnDrafts',
  record({
    ...base,
    taxPeriod: whole(),
    head: free<HeadChange>(),
    parcels: free<ById<ParcelChange>>(),
    buildings: free<ById<BuildingChange>>(),
    areas: free<ById<AreaChange>>(),
  }),
  { indexes: ['company_id', 'user_id'] },
)

/** Where the farm's land and buildings lie; areas that aren't listed have no tax office. */
export interface TaxPlace {
  c_katuz: string
  n_katuz: string
  c_ufo?: string | undefined
}
export interface OpenedDraft extends Typed {
  taxPeriod: number
  /** Somebody has typed something into the return of this very year. */
  isStored: boolean
  places: TaxPlace[]
}

const Year = record({ taxPeriod: whole().min(1993).max(2100) })
export const TaxDraftsApi = {
  open: method('Orvana_Rentals_GetTaxReturnDraft', {
    args: [Year],
    may: 'real_estates.view',
    on: 'server',
    gives: as<OpenedDraft>(),
  }),
  /** Only what has been changed, so that two people can work at one return. A row replaces the one that is kept. */
  keep: method('Orvana_Rentals_KeepTaxReturnDraft', {
    args: [
      Year.extend({
        head: HeadChangeSchema,
        parcels: list(ParcelChangeSchema).max(5000),
        buildings: list(BuildingChangeSchema).max(5000),
        areas: list(AreaChangeSchema).max(2000),
      }),
    ],
    may: 'real_estate.edit',
    on: 'server',
  }),
  drop: method('Orvana_Rentals_DropTaxReturnDraft', { args: [Year], may: 'real_estate.edit', on: 'server' }),
}

/** What is made of the farm's records. */
export interface TaxRecords {
  land: TaxCadastralArea[]
  buildings: TaxBuilding[]
}

/** What the mean price of its cadastral area prices. */
export const isFarmland = (type: string) => type === 'A' || type === 'B'
const over = <T extends { _id?: string }>(row: T, changes: ById<object>): T => ({ ...row, ...changes[row._id ?? ''] })

/** The return of a tax office: what the records say, with what was typed over it. */
export function withTyped({ land, buildings }: TaxRecords, typed: Typed, office: string): TaxRecords {
  const isHere = ({ c_katuz = '' }: { c_katuz?: string }) => (typed.areas[c_katuz]?.regionOffice || office) === office
  const changedType = (type: TaxLandType, area: AreaChange | undefined): TaxLandType => {
    const coefficient = isFarmland(type.type) ? area?.fieldCoefficient : area?.localCoefficient
    return {
      ...type,
      ...(isFarmland(type.type) && area?.price && { landPrice: area.price }),
      ...(type.type === 'F' && area?.sizeCoefficient && { sizeCoefficient: area.sizeCoefficient }),
      ...(coefficient && { localCoefficient: coefficient }),
      plats: type.plats.map((plat): TaxParcel => over(plat, typed.parcels)),
    }
  }
  return {
    land: land.filter(isHere).map(area => ({
      ...area,
      landTypes: landTypesOf(area).map(type => changedType(type, typed.areas[area.c_katuz ?? ''])),
    })),
    buildings: buildings.filter(isHere).map(building => {
      const { sizeCoefficient, localCoefficient } = typed.areas[building.c_katuz ?? ''] ?? {}
      return {
        ...over(building, typed.buildings),
        ...(building.bySize && sizeCoefficient && { coefficient1134: sizeCoefficient }),
        ...(localCoefficient && { localCoefficient }),
      }
    }),
  }
}

const isBlank = (value: unknown) => value === undefined || value === null || value === ''

/** Of a row only what differs from the record, so that a record that is changed later still reaches the return. */
export function onlyTyped<T extends { _id: string }>(change: T, record: object): T {
  const own = Object.entries(change).filter(([key, value]) => {
    const known = record[key as never] as unknown
    return key === '_id' || (isBlank(value) ? !isBlank(known) : value !== known)
  })
  return Object.fromEntries(own) as T
}
