import { Failure, owned, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { dayOf, startOfDay, writeDate } from '../../core/data/dates.ts'
import { fieldToChange } from '../../fields/data/endedFields.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import { SEE_FIELDS } from '../../fields/data/permissions.ts'
import { LAYERS } from '../data/zonation.ts'
import { daysOf, SatelliteOrders } from './orders.ts'
import { markOf, valuesOf, valuesOver } from './stored.ts'
import { type Value, type Zone, zoneOutlines } from './zones.ts'

export type Drawn = Field & { polygon: NonNullable<Field['polygon']> }

/** The caller's field; without an outline there is nothing to look at from above. */
export function watchedField(id: string): Drawn {
  const field = SEE_FIELDS.some(userIsInRoleOrIsCompanyAdmin) ? Fields.findOne(owned(id)) : undefined
  if (!field) throw new Failure(404, 'satellite.noField')
  if (!field.polygon) throw new Failure(404, 'satellite.noOutline')
  return field as Drawn
}

/** Land that has ended or was archived is still looked at, but nothing more is ordered for it. */
export function fieldToOrderFor(id: string): Drawn {
  const field = watchedField(id)
  fieldToChange(id)
  return field
}

export const folder = '/druzice'

/** Where the pictures of a field lie; their names say the day and what is shown. */
export function addressesOf({ _id, polygon }: Drawn) {
  const place = `${folder}/${_id}-${markOf(polygon)}/sentinel-s2-l1c`
  const picture = (day: Date, model: string, type = 'png') =>
    `${place}/${writeDate(day, 'yyyy-MM-dd')}_${model}.${type}`
  return {
    picture,
    /** Zones of a period name both its ends. */
    zones(from: Date, to: Date, layer: string, zones: number, type: 'png' | 'json') {
      const since = from < to ? `${writeDate(from, 'yyyy-MM-dd')}-` : ''
      return `${place}/${since}${writeDate(to, 'yyyy-MM-dd')}_${layer}-${zones}.${type}`
    },
  }
}

const layers = new Map<string, string>([
  ...LAYERS.map(layer => [layer.toLowerCase(), layer] as const),
  ['rgb', 'RGB'],
  ['msavi2', 'EVI'],
  ['zoning', 'NDVI'],
  ['nitrogen', 'NDVI'],
])
const zonesIn = (model: string) => (model === 'zoning' || model === 'nitrogen' ? 5 : undefined)
const form =
  /^\/druzice\/(\w+)-(\w+)\/sentinel-s2-l1c\/(?:(\d{4}-\d\d-\d\d)-)?(\d{4}-\d\d-\d\d)_(\w+)(?:-([35]))?\.(png|json|zip)$/

/** What an address asks for, with the caller's field. */
export function pictureAt(address: string) {
  const [, fieldId = '', mark, since, date = '', model = '', zones, type = ''] = form.exec(address) ?? []
  const layer = layers.get(model.toLowerCase())
  const day = startOfDay(date)
  if (!layer || Number.isNaN(day.getTime())) throw new Failure(404, 'common.notFound')
  const field = watchedField(fieldId)
  if (mark !== markOf(field.polygon)) throw new Failure(404, 'satellite.outlineChanged')
  return {
    field,
    /** The first day of a period. */
    from: since ? startOfDay(since) : undefined,
    day,
    layer,
    model,
    zones: zones ? Number(zones) : zonesIn(model),
    type: type as 'png' | 'json' | 'zip',
  }
}

/** What zones are told by. */
export function zonedValues({ field, from, day, layer, zones }: ReturnType<typeof pictureAt>): Value {
  if (!from) return valuesOf(field, dayOf(day), layer)
  const order = SatelliteOrders.findOne({ field_id: field._id, type: 'zonation', layer, from, to: day, zones })
  if (!order) throw new Failure(404, 'satellite.notHere')
  return valuesOver(field, daysOf(order, field), layer)
}

/** Whoever opens a map of zones asks for them several times in a row. */
const latest = new Map<string, Zone[]>()
const mostKept = 20

/** The outlines of the zones that an address stands for, with their field. */
export function zonesAt(address: string) {
  const asked = pictureAt(address)
  const { field, zones } = asked
  if (!zones) throw new Failure(404, 'common.notFound')
  const key = address.replace(/\.\w+$/, '')
  const outlines = latest.get(key) ?? zoneOutlines(field.polygon, zonedValues(asked), zones)
  latest.delete(key)
  latest.set(key, outlines)
  if (latest.size > mostKept) latest.delete(latest.keys().next().value!)
  return { ...asked, outlines }
}
