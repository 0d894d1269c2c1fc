import { currentCaller, Failure, same } from '../../platform/data.ts'
import { answer, job, publish, turn } from '../../platform/server.ts'
import { startOfDay } from '../../core/data/dates.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { type ImageModel, type ImageSet, type ImageSets, VultusApi, VultusImagery } from '../data/imagery.ts'
import { addressesOf, type Drawn, fieldToOrderFor, watchedField } from './addresses.ts'
import { boxOf } from '../data/box.ts'
import { fetchDays, fetchPicture, isFresh, missingPictures } from './fetching.ts'
import { picturedDays, surveyed } from './stored.ts'
import { VultusNitrogenSubscriptions } from './subscriptions.ts'

const legends: Record<ImageModel, string | undefined> = {
  ndvi: 'ndvi',
  msavi2: 'evi',
  rgb: undefined, // a photograph speaks for itself
  ndwi: 'ndwi',
  zoning: 'zoning',
  nitrogen: 'nitrogen',
}
/** Pictures that are shown of each kind: about two seasons. */
const most = 24
/** Those that come without being ordered: about a season. */
const newest = 12

publish(VultusImagery.PUB.ALL, fieldId => VultusImagery.find(fieldId))

/** Tells all who look at the field which pictures are here, and why no more come. */
function refresh(field: Drawn, failure?: string) {
  const { _id, user_id, company_id, polygon } = field
  const { picture } = addressesOf(field)
  const advised = activeOrder(_id) !== undefined && growsCrop(_id)
  const sets = (Object.keys(legends) as ImageModel[])
    .filter(model => model !== 'nitrogen' || advised)
    .map(model => {
      const days = picturedDays(field, model === 'rgb' ? 'photo' : 'indices').slice(-most)
      const addresses = (type: string) => days.map(day => picture(startOfDay(day), model, type))
      const hasZones = model === 'zoning' || model === 'nitrogen'
      const known = () => days.map(day => Math.round(100 * surveyed(field, day, 'indices').known))
      const set: ImageSet = {
        output: { png: addresses('png'), ...(hasZones && { shapefile: addresses('zip'), known: known() }) },
        ...(legends[model] && { colorlegend: `/images/dynacrop-cmaps/cmap_${legends[model]}.png` }),
        properties: boxOf(polygon),
      }
      return [model, { merge: set, 'sentinel-s2-l1c': set }] as const
    })
  const pictures = { field_id: _id, user_id, company_id, v: Object.fromEntries(sets) as ImageSets, failure }
  return VultusImagery.findAndModify(_id, { $set: pictures }, { upsert: true })!
}

/** Goes on after its caller has left; a changed outline is looked at anew amid the work. */
const fetching = job<{ fieldId: string }>('satellitePictures', async ({ fieldId }, running) => {
  const next = async () => {
    // a service that answers at once would let nobody in between
    await turn()
    const field = watchedField(fieldId)
    await fetchDays(field)
    refresh(field)
    const [wanted] = missingPictures(field, newest)
    if (wanted) await fetchPicture(field, wanted)
    return !!wanted
  }
  try {
    while (!running.stopped() && (await next()));
  } catch (error) {
    if (running.stopped()) return
    if (!(error instanceof Failure)) console.error(`Pictures of field ${fieldId}:`, error)
    refresh(watchedField(fieldId), error instanceof Failure ? error.reason : 'satellite.down')
  }
})

/** Requests are counted, so they are made for fields that somebody looks at. */
function watch(fieldId: string) {
  const field = watchedField(fieldId)
  const isComplete = isFresh(field) && !missingPictures(field, newest).length
  const isComing = fetching.unfinished().some(({ given }) => given.fieldId === fieldId)
  if (!isComplete && !isComing) fetching.start({ fieldId })
  return refresh(field)
}

// a window that is open must not go on asking for pictures of the former outline
Fields.after.update.push((field, { polygon }) => {
  if (field.polygon && !same(field.polygon, polygon) && VultusImagery.findOne(field._id)) refresh(field as Drawn)
})

function activeOrder(fieldId: string) {
  const newest = VultusNitrogenSubscriptions.findByFieldId(fieldId)
  return newest && newest.v.data.timeSpan.endAt > new Date() ? newest : undefined
}

/** Advice is given for any crop, always for the one that grows now. */
function grownCrop(fieldId: string) {
  const now = new Date()
  return FieldCrops.findOneByLandAreaIdWithGroups(fieldId, now, now, currentCaller().userId)
}
const growsCrop = (fieldId: string): boolean => grownCrop(fieldId) !== undefined

function orderNitrogen(fieldId: string, typed: string | number): void {
  const { user_id, company_id } = fieldToOrderFor(fieldId)
  const crop = grownCrop(fieldId)
  if (!crop) throw new Failure(501, 'satellite.unsupportedCrop')
  const nitrogen = Number(String(typed).trim().replace(',', '.') || NaN)
  if (!(nitrogen > 0 && nitrogen <= 1000)) throw new Failure(501, 'satellite.nitrogen')
  const now = new Date()
  const yearEnd = new Date(now.getFullYear(), 11, 31, 23, 59, 59)
  // what was sown in autumn gets its nitrogen in spring
  const endAt = crop.valid_to && crop.valid_to > yearEnd ? crop.valid_to : yearEnd
  const timeSpan = activeOrder(fieldId)?.v.data.timeSpan ?? { startAt: now, endAt }
  VultusNitrogenSubscriptions.insert({
    user_id,
    company_id,
    field_id: fieldId,
    v: { data: { timeSpan }, nitrogen },
    created: now,
    updated: now,
  })
}

answer(VultusApi.getImagery, fieldId => VultusImagery.findOne(watchedField(fieldId)._id))
answer(VultusApi.updateImagery, watch)
answer(VultusApi.hasFieldActualImagery, fieldId => picturedDays(watchedField(fieldId), 'indices').length > 0)
answer(VultusApi.subscribeField, fieldId => void watch(fieldId))
answer(VultusApi.subscribeNdwi, fieldId => void watchedField(fieldId))
answer(VultusApi.hasFieldSupportedCrop, fieldId => growsCrop(watchedField(fieldId)._id))
answer(VultusApi.fieldCropIsDifferent, fieldId => {
  watchedField(fieldId)
  return false
})

answer(VultusApi.hasActiveNitrogenSubscription, fieldId => activeOrder(watchedField(fieldId)._id) !== undefined)
answer(VultusApi.getLastNitrogenSubscription, fieldId =>
  VultusNitrogenSubscriptions.findByFieldId(watchedField(fieldId)._id),
)
answer(VultusApi.subscribeNitrogen, orderNitrogen)
answer(VultusApi.changeNitrogen, ({ fieldId, nitrogen }) => orderNitrogen(fieldId, nitrogen))
