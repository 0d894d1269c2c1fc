import { Failure, owned, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { startOfDay, writeDate } from '../../core/data/dates.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import { SEE_FIELDS } from '../../fields/data/permissions.ts'
import { satellite } from './service.ts'
import { zoneOutlines } from './zones.ts'

export type Drawn = Field & { polygon: NonNullable<Field['polygon']> }

/** The caller's field; without an outline there is nothing to look at from above. */
export function watchedField(id: string): Drawn {
  const field = SEE_FIELDS.some(userIsInRoleOrIsCompanyAdmin) ? Fields.findOne(owned(id)) : undefined
  if (!field) throw new Failure(404, 'common.notFound')
  if (!field.polygon) throw new Failure(404, 'satellite.noOutline')
  return field as Drawn
}

export const folder = '/druzice'
/** Where the picture of a field lies; its name says the day and what is shown. */
export const pictureAddress = (fieldId: string, day: Date, model: string, type = 'png') =>
  `${folder}/${fieldId}/sentinel-s2-l1c/${writeDate(day, 'yyyy-MM-dd')}_${model}.${type}`
/** The last day stands in the name, as the zones are drawn from it. */
export const zonesAddress = (fieldId: string, day: Date, layer: string, zones: number, type: 'png' | 'json') =>
  pictureAddress(fieldId, day, `${layer}-${zones}`, type)

/** What an address asks for; undefined if it is none of ours. */
export function pictureAt(address: string) {
  const found = /^\/druzice\/(\w+)\/sentinel-s2-l1c\/(\d{4}-\d\d-\d\d)_(\w+)(?:-([35]))?\.(png|json|zip)$/.exec(address)
  if (!found) return undefined
  const [, fieldId = '', day = '', model = '', zones, type = ''] = found
  return { fieldId, day: startOfDay(day), layer: layerOf(model), zones: zones ? Number(zones) : zonesIn(model), type }
}
const zonesIn = (model: string) => (model === 'zoning' || model === 'nitrogen' ? 5 : undefined)
const layerOf = (model: string) => ({ msavi2: 'EVI', zoning: 'NDVI', nitrogen: 'NDVI' })[model] ?? model.toUpperCase()

/** The outlines of the zones that an address stands for, with their field. */
export function zonesAt(address: string) {
  const asked = pictureAt(address)
  if (!asked?.zones) throw new Failure(404, 'common.notFound')
  const field = watchedField(asked.fieldId)
  const value = satellite.index(field._id, asked.layer, asked.day)
  return { ...asked, field, outlines: zoneOutlines(field.polygon, value, asked.zones) }
}
