import type { MultiPolygon, Polygon, Position } from 'geojson'
import type { Place } from '../../../core/data/geometry/positions.ts'
import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { anything, date, type Field, flag, geometry, number, record, text } from '../../../platform/data.ts'

/** What the land registry says of a soil block; its keys are the registry's own. */
export interface LandArea {
  IDDPB?: string
  ZKOD?: string
  CTVEREC?: string
  STAV?: string
  VYMERA?: number | string
  PLATNOSTOD?: string
  PLATNOSTDO?: string | null
  KULTURA?: string
  KULTURAID?: string
  KULTURANAZEV?: string
  KULTURAOD?: string
  /** Its code before that day, if the farm had the land then. */
  former_use?: string
  UZIVATEL?: { IDUZIVATELE?: string; OBCHODNIJMENO?: string; OBCHODNIJMENO_na?: string; IC?: string }
  district?: { KUKOD?: string; KUNAZEV?: string; KUNAZEV_na?: string }
  /** 1 marks land of a customer, whom the farm works for. */
  customer?: 0 | 1
  [other: string]: unknown
}

/** A soil block that a field was on, as far as it has one by another code since. */
export type FormerBlock = Pick<LandArea, 'IDDPB' | 'ZKOD' | 'CTVEREC' | 'VYMERA' | 'PLATNOSTOD'> & {
  /** The last day on which the registry had the field there. */
  PLATNOSTDO: string
}

/** Whose a field was before its land passed to another firm, or what its own was called before. */
export interface FormerUser {
  UZIVATEL: NonNullable<LandArea['UZIVATEL']>
  /** The last day on which he had it; none if he only has another name since. */
  until?: string
}

/** A part of a soil block that is sown in one, as the registry keeps it. */
export interface Parcel {
  IDPARCELA?: string
  /** Oldest first. */
  PARCELAVERZE?: ParcelVersion[]
}
export interface ParcelVersion {
  PARCELAVERZEOD?: string | null
  PARCELAVERZEDO?: string | null
  /** Hectares. */
  VYMERA?: string | number
  /** What the registry has measured, where the farmer's own hectares hold in place of that. */
  registered?: string | number | undefined
  [other: string]: unknown
}
type OneOrMany<T> = T | T[] | null | undefined
type ParcelAsSent = OneOrMany<{ IDPARCELA?: string; PARCELAVERZE?: OneOrMany<ParcelVersion> }>

/** The registry gives a record where there is one, and a list where there are several; readers meet one form. */
function oneParcel(sent: ParcelAsSent): Parcel | undefined {
  const listed = <T>(records: OneOrMany<T>): T[] => (Array.isArray(records) ? records : records ? [records] : [])
  const parcels = listed(sent)
  if (!parcels[0]) return undefined
  const versions = parcels.flatMap(({ PARCELAVERZE }) => listed(PARCELAVERZE))
  const start = ({ PARCELAVERZEOD }: ParcelVersion) => PARCELAVERZEOD ?? ''
  return { ...parcels[0], PARCELAVERZE: versions.sort((one, other) => (start(one) < start(other) ? -1 : 1)) }
}

/** The keys that lists search and sort by are declared, so that the database finds them; the others pass as they are. */
const landArea = record({
  IDDPB: text().optional(),
  'ns2:IDDPB': text().optional(),
  ZKOD: text().optional(),
  CTVEREC: text().optional(),
  KULTURA: text().optional(),
  UZIVATEL: record({
    IDUZIVATELE: text().optional(),
    OBCHODNIJMENO: text().optional(),
    OBCHODNIJMENO_na: text().optional(),
    IC: text().optional(),
  })
    .open()
    .optional(),
  district: record({ KUKOD: text().optional(), KUNAZEV: text().optional(), KUNAZEV_na: text().optional() })
    .open()
    .optional(),
  customer: number().optional(),
}).open()

export const yieldLevel = () => number().allowed([1, 2, 3]).label('fields.yield.title')

/** Rings of points; of several parts, a list of such lists. */
export type Outline = readonly (readonly Place[])[] | readonly (readonly (readonly Place[])[])[]

/** The outline as maps take it. */
export function outlineOf({ type, coordinates }: Polygon | MultiPolygon): Outline {
  const ring = (positions: Position[]): Place[] => positions.map(([lng = NaN, lat = NaN]) => ({ lat, lng }))
  return type === 'Polygon' ? coordinates.map(ring) : coordinates.map(rings => rings.map(ring))
}

export const FieldsSchema = record({
  ...SchemaDefs.base(),
  name: text().optional(),
  /** The name as searches compare it. */
  name_na: text().optional(),
  last_update: date().optional(),
  last_updated: date().optional(),
  land_area: (landArea as unknown as Field<LandArea>).optional(),
  /** Oldest first. */
  former_blocks: anything<FormerBlock[]>().optional(),
  /** Oldest first. */
  former_users: anything<FormerUser[]>().optional(),
  /** Hectares. */
  size: number().min(0).optional(),
  /** An update from the registry may replace outline and size. */
  can_update: flag().optional(),
  update_only_existing: flag().optional(),
  /** Callers send the outline in both forms; only the polygon is kept. */
  geometry: anything<Outline>().optional(),
  polygon: geometry('Polygon', 'MultiPolygon').optional().label('fields.outline'),
  parcel: anything<Parcel>()
    .optional()
    .onSave(({ parcel }: { parcel?: ParcelAsSent }) => oneParcel(parcel)),
  valid_from: date(),
  valid_to: date().optional(),
  water_length: number().optional(),
  /** How much the land yields, where no register tells it: limits of nitrogen go by it. */
  yield_level: yieldLevel().optional(),
  source: record({ name: text().optional(), id: text().optional() }).optional(),
  previous_field_id: text().optional(),
  /** Hectares that its parts began with, by their ids, where these have been put right since. */
  parts_began_with: anything<Record<string, number>>().optional(),
  /** What it was before its block gave land away, as somebody else's block may have that. */
  whole: anything<{ size?: number; polygon?: Polygon | MultiPolygon; parcel?: Parcel }>(1_000_000).optional(),
  /** The field that took its place together with that of others. */
  joined_into: text().optional(),
  /** When it took its place again after what it had become, as that was a mistake. */
  returned: date().optional(),
}).period('valid_from', 'valid_to')
