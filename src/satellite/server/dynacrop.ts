import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { partsOf } from '../../core/data/geometry/index.ts'
import { Failure, latinise } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { dayOf, writeDate } from '../../core/data/dates.ts'
import { storedHectares } from '../../fields/data/outlineCheck.ts'
import { isDose } from '../data/doses.ts'
import { DynacropApi, type Observation } from '../data/zonation.ts'
import { addressesOf, type Drawn, fieldToOrderFor, watchedField, zonesAt } from './addresses.ts'
import { SatelliteOrders } from './orders.ts'
import { satellite } from './service.ts'

/** Newest pictures that are at hand without being ordered. */
const atOnce = 3

function clearDays(): Date[] {
  const now = new Date()
  return satellite.clearDays(new Date(now.getFullYear() - 2, 0, 1), now)
}

/** The pass of the satellite on that day. */
function clearDay(date: Date): Date {
  const day = clearDays().find(clear => dayOf(clear) === dayOf(date))
  if (!day) throw new Failure(404, 'satellite.clouds')
  return day
}

const owner = ({ user_id, company_id }: Drawn) => ({ user_id, company_id, created: new Date() })

answer(DynacropApi.subscribeField, ({ fieldId }) => void watchedField(fieldId))
answer(DynacropApi.fetchFieldGeometry, ({ fieldId }) => watchedField(fieldId).polygon)
answer(DynacropApi.fetchValidObservations, ({ fieldId }) => {
  watchedField(fieldId)
  return clearDays()
})

answer(DynacropApi.fetchObservations, ({ fieldId, filters: { layer } }) => {
  const { picture } = addressesOf(watchedField(fieldId))
  const ordered = SatelliteOrders.find({ field_id: fieldId, type: 'observation', layer }).map(order => order.from)
  const days = new Map([...clearDays().slice(-atOnce), ...ordered].map(day => [dayOf(day), day]))
  return [...days.values()]
    .sort((one, other) => other.getTime() - one.getTime())
    .map((DATE): Observation => ({ DATE, PNG: picture(DATE, layer) }))
})

answer(DynacropApi.downloadObservation, ({ fieldId, filters: { layer, date } }) => {
  const field = fieldToOrderFor(fieldId)
  const day = clearDay(date)
  const picture = { field_id: fieldId, type: 'observation', layer, from: day, to: day } as const
  if (!SatelliteOrders.findOne(picture)) SatelliteOrders.insert({ ...picture, ...owner(field) })
})

answer(DynacropApi.createZonation, ({ fieldId, filters: { layer, dateFrom, dateTo, numberOfZones } }) => {
  const field = fieldToOrderFor(fieldId)
  const [first, last] = [clearDay(dateFrom), clearDay(dateTo)]
  const [from, to] = first <= last ? [first, last] : [last, first]
  const zonation = { field_id: fieldId, type: 'zonation', layer, from, to, zones: numberOfZones } as const
  const same = SatelliteOrders.findOne(zonation)
  // the latest comes first, also one that is wanted again
  if (same) SatelliteOrders.update(same._id, { $set: { created: new Date() } })
  else SatelliteOrders.insert({ ...zonation, ...owner(field) })
})

answer(DynacropApi.fetchZonations, ({ fieldId }) => {
  const addresses = addressesOf(watchedField(fieldId))
  const zonations = SatelliteOrders.find({ field_id: fieldId, type: 'zonation' }, { sort: { created: -1 } })
  return zonations.map(({ _id, from, to, layer, zones = 5 }) => ({
    _id,
    DATE_FROM: from,
    DATE_TO: to,
    LAYER: layer,
    NUMBER_OF_ZONES: zones,
    PNG: addresses.zones(to, layer, zones, 'png'),
    GEOJSON: addresses.zones(to, layer, zones, 'json'),
  }))
})

answer(DynacropApi.computeZonationAreas, ({ url }) => zonesAt(url).outlines.map(hectares))

answer(DynacropApi.processZonation, ({ fieldId, url, zones }) => {
  const { field, day, outlines } = zonesAt(url)
  if (field._id !== fieldId) throw new Failure(404, 'common.notFound')
  const rates = outlines.map((_, i) => zones[i + 1]?.rate ?? 0)
  if (!rates.every(isDose)) throw new Failure(501, 'satellite.dose')
  const features = outlines.flatMap((outline, i) => {
    const rate = rates[i]!
    // each part with its own hectares: a spreader adds up what the parts of a zone need
    return partsOf(outline).map(geometry => {
      const area = storedHectares(geometry)
      return { type: 'Feature' as const, properties: { zone: i + 1, rate, area, total: rate * area }, geometry }
    })
  })
  const name = latinise(field.name ?? 'pole').replace(/\W+/g, '_')
  return { fileName: `${name}_${writeDate(day, 'yyyy-MM-dd')}`, features }
})
