import { date, type Doc, geometry, number, record, text } from '../../../platform/data.ts'

/** A parcel of the cadastre. */
export const PlatsSchema = record({
  _id: text().optional(),
  /** Its id in the cadastre. */
  cuzk_id_2: text(),
  /** "1234/5", "st. 12" */
  plat_code: text(),
  land_type: text(),
  land_type_name: text(),
  cadastral_area_code: text(),
  cadastral_area_name: text(),
  /** Square metres. */
  area: number().min(0),
  valid_to: date().optional(),
  polygon: geometry('Polygon'),
})

export type Plat = Doc<typeof PlatsSchema> & { _id: string }
