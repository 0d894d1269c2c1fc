import { date, flag, free, geometry, list, number, record, text } from '../../../platform/data.ts'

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
  UZIVATEL?: { IDUZIVATELE?: string; OBCHODNIJMENO?: string; OBCHODNIJMENO_na?: string; IC?: string }
  district?: { KUKOD?: string; KUNAZEV?: string; KUNAZEV_na?: string }
  /** 1 marks land of a customer, whom the farm works for. */
  customer?: 0 | 1
  [other: string]: unknown
}

export interface Point {
  lat: number
  lng: number
}
/** Rings of points; of several parts, a list of such lists. */
export type Outline = readonly (readonly Point[])[] | readonly (readonly (readonly Point[])[])[]

export const FieldsSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  name: text().optional(),
  /** The name as searches compare it. */
  name_na: text().optional(),
  created: date().optional(),
  last_update: date().optional(),
  last_updated: date().optional(),
  land_area: free<LandArea>().optional(),
  /** Hectares. */
  size: number().min(0).optional(),
  /** An update from the registry may replace outline and size. */
  can_update: flag().optional(),
  update_only_existing: flag().optional(),
  geometry: list(free<object>()).optional(),
  polygon: geometry('Polygon', 'MultiPolygon').optional(),
  parcel: list(free<{ IDPARCELA?: string }>()).optional(),
  valid_from: date(),
  valid_to: date().optional(),
  archived: date().optional(),
  water_length: number().optional(),
  source: record({ name: text().optional(), id: text().optional() }).optional(),
  previous_field_id: text().optional(),
})
