import { dayOf } from '../../core/data/dates.ts'
import { inKeptUnit } from '../../core/data/productUnit.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { falls, harvestsOf } from '../../crops/data/harvests.ts'
import { isOnMeadow } from '../../crops/data/meadows.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { act, rememberedAt, userId } from '../../platform/browser.ts'
import { idTime } from '../../platform/data.ts'
import { StoreHelpers } from '../../stores/data/storeHelpers.ts'
import type { StoreItem } from '../../stores/data/storeItems.ts'
import { ActivitiesApi, type Activity } from '../data/activities.ts'
import type { Balance } from './nutrients.ts'
import { isInForm, LATEST, openedWorks, unsentWorks, withWaiting } from './waitingWorks.ts'

// What the form of a work tells by the works that the device knows, until the server can say more.

/** The works that the device knows, but for that of the open form: while it is being saved the page has a record of it already. */
const knownWorks = async (inForm: string | undefined): Promise<Activity[]> =>
  (await ActivitiesApi.getTimeline.call({ limit: LATEST })).filter(({ _id }) => _id !== inForm && !isInForm(_id))

const isDone = ({ done, is_not_confirmed }: Activity) => done !== false && !is_not_confirmed

type Card = Pick<StoreItem, '_id' | 'unit'>
/** What the products of a work take from a card, in its unit. `density`: kilograms in a litre. */
function takenBy(work: Activity, { _id, unit }: Card, density: number | undefined): number {
  if (!isDone(work) || StoreHelpers.beforeCount(_id, work.from_date)) return 0
  const hectares = computeActivityCompleteArea(work)
  return (work.inputs ?? []).reduce((sum, { store_item_id, dose, dose_unit }) => {
    if (store_item_id !== _id || !dose || !dose_unit) return sum
    return sum + (inKeptUnit(dose_unit, unit ?? dose_unit, dose, hectares, density) ?? 0)
  }, 0)
}

/**
 * What somebody's own works have taken from a card since the device was told its stock, also those that still wait for a
 * signal; without the work in the open form.
 */
export async function takenSince(card: Card, inForm: string | undefined, density?: number): Promise<number> {
  const stockTold = rememberedAt() ?? new Date()
  const waiting = new Set(unsentWorks().map(({ _id }) => _id))
  // of several corrections the first began with what is stored
  const corrected = new Map(
    openedWorks()
      .map((work): [string, Activity] => [work._id, work])
      .reverse(),
  )
  const known = await knownWorks(inForm)
  const isNew = ({ _id, user_id }: Activity) => waiting.has(_id) || (user_id === userId() && idTime(_id) > stockTold)
  const taken = [
    ...known.filter(isNew).map(work => takenBy(work, card, density)),
    ...[...corrected.values()]
      .filter(({ _id }) => _id !== inForm && !waiting.has(_id) && idTime(_id) <= stockTold)
      .map(work => takenBy(withWaiting(work._id, work), card, density) - takenBy(work, card, density)),
  ]
  return taken.reduce((sum, amount) => sum + amount, 0)
}

/** What a crop has got for its next harvest, as far as the device knows, and how much nitrogen it may get. */
export async function knownBalance(
  fieldId: string,
  fieldCrop: FieldCrop,
  { _id: inForm, from_date }: { _id?: string | undefined; from_date?: Date | null },
): Promise<Balance | undefined> {
  const landArea = Fields.findOne(fieldId)
  if (!landArea || !from_date) return undefined
  const [known, { CropFertilizerReport }] = await Promise.all([
    knownWorks(inForm),
    import('../../reports/data/cropFertilizerReport.ts'),
  ])
  const { crop_id: cropId, valid_from, valid_to } = fieldCrop
  const end = valid_to ? dayOf(valid_to) : undefined
  const day = dayOf(from_date)
  const times = { sown: dayOf(valid_from), end, isGrassland: isOnMeadow({ cropId, end }, landArea) }
  const harvest = harvestsOf(times, day).find(each => falls(day, each))
  const works = known.filter(
    work =>
      isDone(work) &&
      !!harvest &&
      falls(dayOf(work.from_date), harvest) &&
      work.land_areas?.some(area => area.land_area_id === fieldId),
  )
  const fertilizers = works.flatMap(({ inputs = [] }) => inputs.filter(input => input.input_type === 'fertilizer'))
  await Promise.all(
    [...new Set(fertilizers.flatMap(({ input_id }) => input_id ?? []))].map(fertilizerId =>
      act('activitiesStore/loadFertilizerToClientCollection', { fertilizerId }),
    ),
  )
  // the limit is told also where nothing was spread yet
  const nothing = { _id: '', activity_type: ActivityType.FERTILIZING, from_date, to_date: from_date } as Activity
  const balance = [nothing, ...works]
    .map(activity => CropFertilizerReport.getReportForActivity({ landArea, fieldCrop, activity }))
    .reduce((sum, report) => CropFertilizerReport.mergeReports(sum, report)!)
  return { ...balance, activities: [], isIncomplete: true }
}
