// A sowing is taken back, and the crops are as if it had never been written down. Where all that was recorded for it still stands as it
// was left, nobody has to guess what that was. One that is put right is recorded anew then, as if it had been told so from the beginning.

import { addDays, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { asBeforeSowing, type ChangedCrop, changedFor } from '../../fields/data/cropsForSowings.ts'
import { FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { currentCaller, owned, same } from '../../platform/data.ts'
import { tryOut } from '../../platform/server.ts'
import type { Activity } from '../data/activities.ts'
import { type AskedSowing, type CropOfSowing, cropsOfSowing, fieldsOf } from '../data/cropsOfSowing.ts'
import { nameOfField } from '../data/fieldName.ts'
import { SOWING_DAYS } from '../data/knownLand.ts'
import { recordingsOf, sowingOf } from '../data/recordedCrops.ts'
import type { ActivityFilter } from '../data/schemas/filters.ts'
import { nameOfSowing, sowingIn } from '../data/sowingIn.ts'
import { ActivityFilters } from '../data/tables/activityFilters.ts'

type Sowing = NonNullable<AskedSowing['before']>
type Find = (filter: ActivityFilter) => readonly Readonly<Activity>[]

const placeOf = ({ before, now }: ChangedCrop) => (before ?? now)?.land_area_id ?? ''

/** Whether a crop that was recorded for the sowing is also that of others, or something has been sown there since. */
function isSownByOthers(
  was: Sowing,
  _id: string | undefined,
  { crops, since }: NonNullable<ReturnType<typeof changedFor>>,
  find: Find,
): boolean {
  const works = find({
    activityFields: [...new Set([...was.fieldIds, ...crops.map(placeOf)])].filter(id => id),
    activityConfirmed: ActivityFilters.CONFIRMED,
    activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
    from: addDays(was.day, -SOWING_DAYS),
    to: new Date(),
  })
  const isNew = crops.some(({ before, now }) => !before && now?.crop_id === was.crop_id)
  return works.some(work => {
    const sowing = work._id === _id ? undefined : sowingIn(work)
    return !!sowing && ((isNew && sowing.crop_id === was.crop_id) || Number(work.last_update) > Number(since))
  })
}

type Standing = ReadonlyMap<string, FieldCrop>
/** The crops of a field by name and first day. Hectares that have made way are the same crop as the rest, which stands longest. */
function standingOn(land_area_id: string): Standing {
  const crops = FieldCrops.find({ archived: null, parent_id: null, land_area_id }, { sort: { valid_to: 1 } }).fetch()
  const [lasting, ending] = [crops.filter(crop => !crop.valid_to), crops.filter(crop => crop.valid_to)]
  return new Map([...ending, ...lasting].map(crop => [`${crop.crop_id} ${dayOf(crop.valid_from)}`, crop]))
}

/** What somebody is told of the crops of a field, as they are `now` and as they will be. */
function toldOf(fieldId: string, now: Standing, then: Standing, sown: string | undefined): CropOfSowing[] {
  const field = Fields.findOne(owned(fieldId), withoutOutline)
  const { size = 0 } = field ?? {}
  const place = { fieldId, name: nameOfField(field ?? {}), ends: [] }
  const asWhole = (crop: FieldCrop, was = crop): CropOfSowing => {
    const { valid_from, valid_to, covered_area: hectares } = crop
    return { ...place, crop: was, sown: crop.crop_id, days: { valid_from, valid_to }, ...(hectares && { hectares }) }
  }
  const gone = [...now].flatMap(([name, crop]) => (then.has(name) ? [] : crop))
  const come = [...then].flatMap(([name, crop]) => (now.has(name) ? [] : crop))
  const ends = [...then].flatMap(([name, { covered_area, valid_to, crop_id }]): CropOfSowing['ends'] => {
    const crop = now.get(name)
    const back = crop ? round((covered_area ?? size) - (crop.covered_area ?? size), 2) : 0
    if (!crop || (!back && dayOf(valid_to) === dayOf(crop.valid_to))) return []
    if (crop_id === sown) come.push(then.get(name)!)
    if (crop_id === sown) return []
    const part = [{ valid_to: crop.valid_to ?? crop.valid_from, covered_area: Math.abs(back) }]
    const parts = { covered_area: null, ended: back < 0 ? part : [], ended_before: back > 0 ? part : [] }
    return [{ crop, valid_to, parts }]
  })
  const [first, ...others] = [
    ...come.map(crop =>
      asWhole(
        crop,
        gone.find(each => each.crop_id === crop.crop_id),
      ),
    ),
    ...gone.filter(crop => !come.some(each => each.crop_id === crop.crop_id)).map(crop => ({ ...place, crop })),
  ]
  if (first) return [{ ...first, ends }, ...others]
  return ends.map(({ crop }) => asWhole(then.get(`${crop.crop_id} ${dayOf(crop.valid_from)}`)!, crop))
}

function record(change: Parameters<typeof recordingsOf>[0]): void {
  for (const each of recordingsOf(change, undefined))
    if ('save' in each) FieldCropsApi.createOrUpdateFieldsCrop.here(each.save)
    else FieldCropsApi.removeFieldsCrop.here(each.remove)
}

const inShort = ({ crop_id, day, crops = [], under, fieldIds, hectares }: Sowing) => [
  [crop_id, ...crops.map(crop => crop.crop_id), under?.crop_id ?? ''],
  dayOf(day),
  fieldIds,
  hectares ?? [],
]

/** What the crops need once a sowing is taken back or put right; undefined where nobody knows how they were before it. */
export function cropsBefore({ _id, before: was, after }: AskedSowing, find: Find): CropOfSowing[] | undefined {
  const takenBack = was && nameOfSowing(was)
  const changed = takenBack && changedFor(takenBack)
  if (!changed || isSownByOthers(was, _id, changed, find)) return undefined
  if (after && same(inShort(was), inShort(after))) return []

  const fields = [...fieldsOf({ before: was, after })]
  const elsewhere = [...new Set(changed.crops.map(placeOf))].filter(id => id && !fields.includes(id))
  const land = [...fields, ...elsewhere]
  const standing = () => new Map(land.map(id => [id, standingOn(id)]))
  const now = standing()
  const { then, anew } = tryOut(() => {
    asBeforeSowing(takenBack)
    const needs = cropsOfSowing({ _id, after }, find, currentCaller().userId)
    const anew = (after?.fieldIds ?? []).flatMap(needs)
    for (const change of anew) record({ ...change, sowing: sowingOf(change, after) })
    return { then: standing(), anew }
  })
  const toldOn = (id: string) => toldOf(id, now.get(id)!, then.get(id)!, after?.crop_id)
  const told = fields.flatMap(toldOn)
  // what has become of the land since has the same crops once more
  const [first, ...others] = told.length ? told : elsewhere.flatMap(toldOn)
  return first ? [{ ...first, anew }, ...others].map(change => ({ ...change, takenBack })) : []
}
