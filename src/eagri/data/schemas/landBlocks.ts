import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import type { MultiPolygon, Polygon } from 'geojson'
import { anything, date, type Field, free, geometry, list, number, record, text } from '../../../platform/data.ts'
import { FieldsSchema, type LandArea } from '../../../fields/data/schemas/fields.ts'

/** The part of a cadastral parcel that lies under a block. */
export interface ParcelOverlap {
  KUKOD?: string
  PARCISLO?: string
  /** Empty or missing where the parcel's number has no second part. */
  PARPODLOMENI?: string | null
  VYMPREKRYV?: string
}

/** Land that the farm hadn't before, until an update has brought it into fields. */
export interface LeasedLand {
  polygon: Polygon | MultiPolygon
  /** What was declared of its block. */
  crops?: { id: string; crop: string; from: Date; to?: Date }[]
  /** When an update found that the block was off the farm's list. */
  lost?: Date
  /** He who wants no fields on it knows of it. */
  isTold?: boolean
}

/** A soil block of the land registry, as the farm keeps a copy of it. */
export const LandBlocksSchema = record({
  ...SchemaDefs.base(),
  /** The block as the registry holds it now. */
  land_area: (FieldsSchema.fields.land_area as unknown as Field<LandArea>).optional(),
  /** Its versions over time, oldest first. */
  land_area_hist: list(free<LandArea>()).optional(),
  polygon: geometry('Polygon', 'MultiPolygon').optional(),
  /** Hectares. */
  size: number().optional(),
  name: text().optional(),
  last_updated: date().optional(),
  leased: anything<LeasedLand>().optional(),
  /** Land that was the block's before the registry drew it smaller, and until when. */
  lost: anything<{ polygon: Polygon | MultiPolygon; at: Date }>().optional(),
  /** The import that has brought the block. */
  source: record({ name: text().optional(), id: text().optional() }).optional(),
  /** Cadastral parcels under the block. */
  kn: free<{ PUDNIBLOK?: { PREKRYVPARKN?: ParcelOverlap[] } }>().optional(),
})
