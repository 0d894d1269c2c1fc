// A sowing is taken back, and the crops are as if it had never been written down. Where all that was recorded for it still stands as it
// was left, nobody has to guess what that was. One that is put right is recorded anew then, as if it had been told so from the beginning.

import { addDays, dayOf } from '../../core/data/dates.ts'
import { asBeforeSowing, type ChangedCrop, changedFor } from '../../fields/data/cropsForSowings.ts'
import { recordCrop } from '../../fields/data/fieldCrops.ts'
import { currentCaller, Failure, same } from '../../platform/data.ts'
import { tryOut } from '../../platform/server.ts'
import type { Activity } from '../data/activities.ts'
import { type AskedSowing, type CropOfSowing, cropsOfSowing, fieldsOf } from '../data/cropsOfSowing.ts'
import { SOWING_DAYS } from '../data/knownLand.ts'
import { recordingOf } from '../data/recordedCrops.ts'
import type { ActivityFilter } from '../data/schemas/filters.ts'
import { nameOfSowing, sowingIn } from '../data/sowingIn.ts'
import { ActivityFilters } from '../data/tables/activityFilters.ts'
import { changesBetween, standingOn } from './changesBetween.ts'

type Sowing = NonNullable<AskedSowing['before']>
type Find = (filter: ActivityFilter) => readonly Readonly<Activity>[]

/** The crops of all fields are changed in one, and everybody waits meanwhile: ten fields take a tenth of a second. */
const MOST_FIELDS = 30

const placeOf = ({ before, now }: ChangedCrop) => (before ?? now)?.land_area_id ?? ''

/** Whether what was recorded for the sowing is also for others, who have sown more of the crop, or just the same. */
function isSownByOthers(was: Sowing, _id: string | undefined, changed: readonly ChangedCrop[], find: Find): boolean {
  const isNew = changed.some(({ before, now }) => !before && now?.crop_id === was.crop_id)
  const works = find({
    activityFields: [...new Set([...was.fieldIds, ...changed.map(placeOf)])].filter(id => id),
    activityConfirmed: ActivityFilters.CONFIRMED,
    activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
    from: addDays(was.day, -SOWING_DAYS),
    to: addDays(was.day, SOWING_DAYS),
  })
  return works.some(work => {
    const sowing = work._id === _id ? undefined : sowingIn(work)
    return sowing?.crop_id === was.crop_id && (isNew || nameOfSowing(sowing) === nameOfSowing(was))
  })
}

const inShort = ({ crop_id, day, crops = [], under, fieldIds, hectares }: Sowing) => [
  [crop_id, ...crops.map(crop => crop.crop_id), under?.crop_id ?? ''],
  dayOf(day),
  fieldIds,
  hectares ?? [],
]

/** What can't be recorded anew is put right as far as it can be. */
function unlessRefused<R>(change: () => R): R | undefined {
  try {
    return change()
  } catch (failure) {
    if (failure instanceof Failure) return undefined
    throw failure
  }
}

/** What the crops need once a sowing is taken back or put right; undefined where nobody knows how they were before it. */
export function cropsBefore({ _id, before: was, after }: AskedSowing, find: Find): CropOfSowing[] | undefined {
  const fields = [...fieldsOf({ before: was, after })]
  if (fields.length > MOST_FIELDS) return undefined
  const takenBack = was && nameOfSowing(was)
  const changed = takenBack && changedFor(takenBack)
  if (!changed || isSownByOthers(was, _id, changed, find)) return undefined
  if (after && same(inShort(was), inShort(after))) return []

  const elsewhere = [...new Set(changed.map(placeOf))].filter(id => id && !fields.includes(id))
  const land = [...fields, ...elsewhere]
  const standing = () => new Map(land.map(id => [id, standingOn(id)]))
  const now = standing()
  const tried = unlessRefused(() =>
    tryOut(() => {
      asBeforeSowing(takenBack)
      const needs = cropsOfSowing({ _id, after }, find, currentCaller().userId)
      const anew = (after?.fieldIds ?? []).flatMap(needs)
      for (const change of anew) recordingOf(change, { after })!.changes.forEach(recordCrop)
      return { then: standing(), anew }
    }),
  )
  if (!tried) return undefined
  const { then, anew } = tried
  const toldOn = (id: string) => changesBetween(id, now.get(id)!, then.get(id)!, after?.crop_id)
  const told = fields.flatMap(toldOn)
  // fields that the land has become since would only repeat this: they are told of where nothing else changes
  const [first, ...others] = told.length ? told : elsewhere.flatMap(toldOn)
  // the first change has all that is recorded, and the others only tell what comes of it
  return first ? [{ ...first, anew }, ...others].map(change => ({ ...change, takenBack })) : []
}
