import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { as, collection, free, list, method, number, publication, record, text, whole } from '../../platform/data.ts'
import type { TaxBuilding } from './buildingTax.ts'
import type { TaxCadastralArea, TaxLandType, TaxParcel } from './landTax.ts'
import { landTypesOf, type TaxReturn, TaxReturnSchema } from './taxes.ts'

const said = (length = 200) => text().max(length).optional()
const typed = () => number().optional()
const exemption = { claimForLiberation: said(20), claimForLiberationLastYear: typed() }

/** What somebody has typed over a parcel of the return; null empties what the record says. */
export const ParcelChangeSchema = record({
  _id: text().max(50),
  plat_code: said(50),
  legalRelationship: said(20),
  overlay_area: typed(),
  builtArea: typed(),
  claimForLiberationArea: typed(),
  ...exemption,
})
export const BuildingChangeSchema = record({
  _id: text().max(50),
  plat_code: said(50),
  address_number: said(50),
  unit_number: said(50),
  legal_relationship: said(20),
  area: typed(),
  year: typed(),
  numberOfFloors: typed(),
  areaForBusiness: typed(),
  areaRatio: typed(),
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
  { grows: true, indexes: ['company_id', 'user_id'] },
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
  /** The year whose prices, coefficients and exemptions this one begins with. */
  takenFrom?: number | undefined
  places: TaxPlace[]
}

const Year = record({ taxPeriod: whole().min(1993).max(2100) })
/** Fields in which a row says again what its record says. */
const asRecorded = list(text().max(50)).max(20).optional()
export const TaxDraftsApi = {
  PUB: {
    /** What others type into the return of a year. */
    YEAR: publication('Orvana_Rentals_TaxReturnDraft', { args: [whole()], may: 'real_estates.view' }),
  },
  open: method('Orvana_Rentals_GetTaxReturnDraft', {
    args: [Year],
    may: 'real_estates.view',
    on: 'server',
    gives: as<OpenedDraft>(),
  }),
  /** Only the fields that have been changed, so that two people can work at one return. */
  keep: method('Orvana_Rentals_KeepTaxReturnDraft', {
    args: [
      Year.extend({
        head: HeadChangeSchema,
        parcels: list(ParcelChangeSchema.extend({ asRecorded })).max(5000),
        buildings: list(BuildingChangeSchema.extend({ asRecorded })).max(5000),
        areas: list(AreaChangeSchema.extend({ asRecorded })).max(2000),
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

/** Of a year's return what still holds in a later one: what is asked for whole areas, and exemptions that go on. */
export function stillHolding({ parcels, buildings, areas }: Omit<Typed, 'head'>, year: number): Omit<Typed, 'head'> {
  const running = <T extends ParcelChange | BuildingChange>(rows: ById<T>, size: keyof T): ById<T> =>
    Object.fromEntries(
      Object.values(rows)
        .filter(row => row.claimForLiberation && (row.claimForLiberationLastYear || year) >= year)
        .map(row => {
          const { _id, claimForLiberation, claimForLiberationLastYear } = row
          return [_id, { _id, claimForLiberation, claimForLiberationLastYear, [size]: row[size] } as unknown as T]
        }),
    )
  return {
    parcels: tidyRows(running(parcels, 'claimForLiberationArea')),
    buildings: tidyRows(running(buildings, 'areaRatio')),
    areas,
  }
}

const isBlank = (value: unknown) => value === undefined || value === null || value === ''

/**
 * A change of a row in which what the record says anyway is undefined, so that a record that is changed later still
 * reaches the return. Null empties what the record says.
 */
export function onlyTyped<T extends { _id: string }>(change: T, record: object): T {
  const own = Object.entries(change).map(([key, value]: [string, unknown]) => {
    const known = record[key as never] as unknown
    const isTyped = key === '_id' || (isBlank(value) ? !isBlank(known) : value !== known)
    return [key, isTyped ? (isBlank(value) ? null : value) : undefined]
  })
  return Object.fromEntries(own) as T
}

function mergedRows<T extends object>(earlier: ById<T>, later: ById<T>): ById<T> {
  const rows = Object.entries(later).map(([id, row]) => [id, { ...earlier[id], ...row }])
  return { ...earlier, ...(Object.fromEntries(rows) as ById<T>) }
}
/** Later changes over earlier ones, field by field. */
export const merged = (earlier: Typed, later: Typed): Typed => ({
  head: { ...earlier.head, ...later.head },
  parcels: mergedRows(earlier.parcels, later.parcels),
  buildings: mergedRows(earlier.buildings, later.buildings),
  areas: mergedRows(earlier.areas, later.areas),
})

/** Without rows and fields that say nothing but what the record says. */
function tidyRows<T extends { _id: string }>(rows: ById<T>): ById<T> {
  const tidy = Object.entries(rows).map(([id, row]) => [
    id,
    Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined)),
  ])
  return Object.fromEntries(tidy.filter(([, row]) => Object.keys(row!).length > 1)) as ById<T>
}
/** What has been typed, with changes to it. */
export function changed(typed: Typed, changes: Typed): Typed {
  const { head, parcels, buildings, areas } = merged(typed, changes)
  return { head, parcels: tidyRows(parcels), buildings: tidyRows(buildings), areas: tidyRows(areas) }
}
