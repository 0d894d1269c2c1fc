import { dayOf, type Day, localInstant } from '../../core/data/dates.ts'
import { Nitro2016 } from '../../core/data/nitrateLimits.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import type { Lineage, Passing } from '../../fields/data/lineage.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { ownedWhere } from '../../platform/data.ts'
import { areBeside, type Entered, groundFreeFrom, lastDayOf, type Reaping } from '../data/cropEnds.ts'
import { aYearBefore, daysAfter, harvestsOf, latest } from '../data/harvests.ts'
import type { Growing } from '../data/placing.ts'
import type { Works } from './works.ts'

type Place = Readonly<Field>

const PERMANENT_GRASSLAND = 'T'
const isGrassland = ({ land_area }: Place) => land_area?.KULTURA === PERMANENT_GRASSLAND

/** Clover and grass, by one crop of each: they grow on after each cut. */
const mown = new Set(['72', '315'].flatMap(id => Nitro2016.findNitroLimitRecordInAppendix3tab5(id)?.crop_ids ?? []))

/** A crop on a field with its times: sown and harvested on later or earlier fields too, where it grew on. */
interface Grown extends Growing, Entered {
  share: number
  former: Grown[]
  next: Map<string, Grown>
  /** The last day of work for it, the first of work for the next crop, and the last of what stood there before. */
  last: Day | undefined
  free: Day | undefined
  formerEnd: Day | undefined
}

/** What grew on a field and on what it was made of, and all harvests that were written down there. */
interface Past {
  grown: ReadonlySet<Grown>
  reaped: ReadonlySet<Reaping>
}

/** The crops of all fields with their harvests, up to the year of `until`. */
export function cropsOn(
  lineage: Lineage,
  since: Day,
  until: Day,
  works: Works,
): ReadonlyMap<string, readonly Growing[]> {
  const crops = enteredOn(lineage.fields, since)
  // the latest field knows how long its crop was to stand there
  for (const field of [...lineage.fields].reverse())
    for (const { to } of lineage.became(field._id))
      for (const crop of crops.get(field._id)!) goOn(crop, crops.get(to._id)!)

  const pasts = new Map<string, Past>()
  for (const field of lineage.fields) {
    const madeOf = lineage.madeOf(field._id)
    const here = crops.get(field._id)!
    const before = madeOf.map(({ from }) => pasts.get(from._id)!)
    const grown = new Set([...before.flatMap(past => [...past.grown]), ...here])
    const reaped = new Set([...before.flatMap(past => [...past.reaped]), ...works.harvestsOn(field._id)])
    pasts.set(field._id, { grown, reaped })
    for (const crop of here) comeAlong(crop, madeOf)
    for (const crop of here) setEnd(crop, here, [...reaped])
    for (const crop of here) {
      const isBeside = here.some(other => other !== crop && areBeside(crop, other) && areAtOnce(crop, other))
      if (!crop.former.length && !isBeside) crop.share = 1
      crop.formerEnd = formerEnd(crop, grown)
      setHarvests(crop, here, [...reaped], until)
    }
  }
  return crops
}

/** Also those entered for a group of fields. The parts of a mixture stand in the mixture. */
function enteredOn(fields: readonly Place[], since: Day): Map<string, Grown[]> {
  const places = new Map(fields.map(field => [field._id, { field, crops: [] as Grown[] }]))
  const groups = new Map(
    FieldsGroups.find(ownedWhere(alive))
      .frozen()
      .map(group => [group._id, group.land_areas.filter(member => places.has(member.land_area_id))]),
  )
  const groupIds = [...groups].flatMap(([id, members]) => (members.length ? id : []))
  const onThem = [{ land_area_id: { $in: [...places.keys()] } }, { land_areas_group_id: { $in: groupIds } }]
  const lately = { ...alive, parent_id: null, ...overlapping(localInstant(since)), $and: [{ $or: onThem }] }
  for (const crop of FieldCrops.find(ownedWhere(lately)).frozen()) {
    const { land_area_id, covered_area } = crop
    const members = land_area_id ? [{ land_area_id, covered_area }] : (groups.get(crop.land_areas_group_id ?? '') ?? [])
    for (const member of members) {
      const { field, crops } = places.get(member.land_area_id)!
      crops.push(enteredAs(crop, field, member.covered_area))
    }
  }
  return new Map([...places].map(([id, { crops }]) => [id, crops]))
}

const enteredAs = (crop: Readonly<FieldCrop>, field: Place, hectares: number | undefined): Grown => ({
  ...{ crop, field, cropId: crop.crop_id, isMown: mown.has(crop.crop_id) || isGrassland(field) },
  ...{ former: [], next: new Map(), stands: [] },
  ...{ sown: dayOf(crop.valid_from), end: crop.valid_to ? dayOf(crop.valid_to) : undefined },
  share: hectares && field.size ? Math.min(1, hectares / field.size) : 1,
  ...{ last: undefined, free: undefined, formerEnd: undefined },
})

/** Finds the crop on a field that this one's became a part of, if it grew on there. */
function goOn(crop: Grown, later: readonly Grown[]): void {
  const { crop_id, valid_to, passed_on } = crop.crop
  const until = valid_to && daysAfter(dayOf(valid_to), 1)
  const isSame = ({ sown, end, cropId }: Grown) =>
    cropId === crop_id && sown <= until! && (!end || end >= dayOf(valid_to))
  const next = passed_on && until ? later.find(isSame) : undefined
  if (!next) return
  const isLonger = !crop.next.size || (crop.end && (!next.end || next.end > crop.end))
  if (isLonger) crop.end = next.end
  crop.next.set(next.field._id, next)
  next.former.push(crop)
}

/** A crop that grew on was sown on what the field was made of, and stands on the land that came from there. */
function comeAlong(crop: Grown, madeOf: readonly Passing[]): void {
  if (!crop.former.length) return
  crop.sown = [crop.sown, ...crop.former.map(each => each.sown)].sort()[0]!
  const shareOn = (id: string) => crop.former.find(({ field }) => field._id === id)?.share ?? 0
  const share = madeOf.reduce((sum, { from, taken }) => sum + taken * shareOn(from._id), 0)
  crop.share = share > 0.95 ? 1 : share
}

function setEnd(crop: Grown, onField: readonly Grown[], reaped: readonly Reaping[]): void {
  const days = reaped.map(({ to_date }) => dayOf(to_date))
  crop.last = isGrassland(crop.field) ? crop.end : lastDayOf(crop, onField, days)
  const free = crop.last && groundFreeFrom(crop, crop.last, onField, reaped)
  crop.free = free ? dayOf(free) : crop.last && daysAfter(crop.last, 1)
}

const areAtOnce = (one: Grown, other: Grown) =>
  one.sown <= (other.last ?? FOREVER) && other.sown <= (one.last ?? FOREVER)
const FOREVER: Day = '9999-12-31'

/** Where several crops stood before, the first of them to leave made room. */
function formerEnd(crop: Grown, grown: ReadonlySet<Grown>): Day | undefined {
  if (crop.former.length) return crop.former.map(each => each.formerEnd ?? '').sort()[0] || undefined
  const isThere = (other: Grown) => other !== crop && other.sown < crop.sown && !areBeside(crop, other)
  const goesOn = ({ next }: Grown) => [...next.values()].some(each => grown.has(each))
  const before = [...grown].filter(
    other => isThere(other) && !goesOn(other) && !(other.former.length && other.share < 1),
  )
  const last = latest(before.map(other => other.last ?? FOREVER))
  if (!last || last >= crop.sown) return last
  const lately = before.flatMap(({ free }) => (free && free > aYearBefore(crop.sown) ? free : []))
  return lately.length ? daysAfter(lately.sort()[0]!, -1) : last
}

/** Its harvests on the field: what came before the field began, or after it ended, stands with the others. */
function setHarvests(crop: Grown, onField: readonly Grown[], reaped: readonly Reaping[], until: Day): void {
  const { field, sown, last: end, former, next } = crop
  const [begun, ended] = [former.length ? dayOf(field.valid_from) : '', (next.size && dayOf(field.valid_to)) || FOREVER]
  for (const harvest of harvestsOf({ sown, end, formerEnd: crop.formerEnd, isGrassland: isGrassland(field) }, until))
    if (harvest.to >= begun && harvest.from <= ended) {
      const free = groundFreeFrom(crop, harvest.to, onField, reaped)
      crop.stands.push({ growing: crop, harvest, groundFreeFrom: free, works: [] })
    }
}
