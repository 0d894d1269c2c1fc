import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { partsOf } from '../../core/data/geometry/index.ts'
import { currentCaller, Failure, latinise } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type Day, dayOf, startOfDay, writeDate } from '../../core/data/dates.ts'
import { storedHectares } from '../../fields/data/outlineCheck.ts'
import { isDose } from '../data/doses.ts'
import { DynacropApi, type Observation } from '../data/zonation.ts'
import { addressesOf, type Drawn, fieldToOrderFor, watchedField, zonesAt } from './addresses.ts'
import { fetchDays, fetchPictures, missingPictures } from './fetching.ts'
import { kindOf } from './kinds.ts'
import { daysOf, SatelliteOrders } from './orders.ts'
import { knownDays, picturedDays } from './stored.ts'

/** Newest pictures that are at hand without being ordered. */
const atOnce = 3

/** The pass of the satellite on that day. */
function clearDay(field: Drawn, date: Date): Date {
  const day = dayOf(date)
  if (!knownDays(field)?.days.includes(day)) throw new Failure(404, 'satellite.clouds')
  return startOfDay(day)
}

/** Has the pictures of these days come, and tells which of the days the field is to be seen on. */
async function seenOn(field: Drawn, days: readonly Day[], layer: string): Promise<Day[]> {
  const kind = kindOf(layer)
  await fetchPictures(
    field,
    days.map(day => ({ day, kind })),
  )
  const pictured = picturedDays(field, kind)
  const seen = days.filter(day => pictured.includes(day))
  if (!seen.length) throw new Failure(404, 'satellite.notYet')
  return seen
}

/** Requests are counted, and more days would hardly change a mean. */
const mostOfPeriod = 24

/** Clear days from one to another, evenly spread where there are many. */
function daysBetween(field: Drawn, from: Date, to: Date): Day[] {
  const days = (knownDays(field)?.days ?? []).filter(day => day >= dayOf(from) && day <= dayOf(to))
  if (days.length <= mostOfPeriod) return days
  const step = (days.length - 1) / (mostOfPeriod - 1)
  return Array.from({ length: mostOfPeriod }, (_, i) => days[Math.round(i * step)]!)
}

const owner = ({ user_id, company_id }: Drawn) => ({ user_id, company_id, created: new Date() })

/** The lists below tell what is stored, so they are asked for once this has ended. */
answer(DynacropApi.subscribeField, async ({ fieldId }) => {
  const field = watchedField(fieldId)
  currentCaller().unblock()
  await fetchDays(field)
  // photographs are shown elsewhere
  const indices = missingPictures(field, atOnce).filter(({ kind }) => kind !== 'photo')
  await fetchPictures(field, indices)
})
answer(DynacropApi.fetchFieldGeometry, ({ fieldId }) => watchedField(fieldId).polygon)
answer(DynacropApi.fetchValidObservations, ({ fieldId }) =>
  (knownDays(watchedField(fieldId))?.days ?? []).map(startOfDay),
)

answer(DynacropApi.fetchObservations, ({ fieldId, filters: { layer } }) => {
  const field = watchedField(fieldId)
  const { picture } = addressesOf(field)
  return picturedDays(field, kindOf(layer))
    .map((day): Observation => ({ DATE: startOfDay(day), PNG: picture(startOfDay(day), layer) }))
    .reverse()
})

answer(DynacropApi.downloadObservation, async ({ fieldId, filters: { layer, date } }) => {
  const field = fieldToOrderFor(fieldId)
  const day = clearDay(field, date)
  currentCaller().unblock()
  await seenOn(field, [dayOf(day)], layer)
  const picture = { field_id: fieldId, type: 'observation', layer, from: day, to: day } as const
  if (!SatelliteOrders.findOne(picture)) SatelliteOrders.insert({ ...picture, ...owner(field) })
})

answer(DynacropApi.createZonation, async ({ fieldId, filters: { layer, dateFrom, dateTo, numberOfZones } }) => {
  const field = fieldToOrderFor(fieldId)
  const [first, last] = [clearDay(field, dateFrom), clearDay(field, dateTo)]
  const [from, to] = first <= last ? [first, last] : [last, first]
  currentCaller().unblock()
  const days = await seenOn(field, daysBetween(field, from, to), layer)
  const zonation = { field_id: fieldId, type: 'zonation', layer, from, to, zones: numberOfZones } as const
  const same = SatelliteOrders.findOne(zonation)
  // the latest comes first, also one that is wanted again; the days of its zones stay, as somebody may be dosing by them
  if (same) SatelliteOrders.update(same._id, { $set: { created: new Date(), days: same.days ?? days } })
  else SatelliteOrders.insert({ ...zonation, days, ...owner(field) })
})

answer(DynacropApi.fetchZonations, ({ fieldId }) => {
  const field = watchedField(fieldId)
  const addresses = addressesOf(field)
  const zonations = SatelliteOrders.find({ field_id: fieldId, type: 'zonation' }, { sort: { created: -1 } }).fetch()
  return zonations.flatMap(order => {
    const { _id, to, layer, zones = 5 } = order
    const [days, pictured] = [daysOf(order, field), picturedDays(field, kindOf(layer))]
    if (!days.length || !days.every(day => pictured.includes(day))) return []
    const from = order.days?.length ? order.from : to
    return {
      _id,
      DATE_FROM: from,
      DATE_TO: to,
      LAYER: layer,
      NUMBER_OF_ZONES: zones,
      PNG: addresses.zones(from, to, layer, zones, 'png'),
      GEOJSON: addresses.zones(from, to, layer, zones, 'json'),
    }
  })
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
