import { addDays, dayOf, startOfDay } from '../../core/data/dates.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import { isForAnInstant } from '../../fields/data/endedFields.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import type { Field } from '../../fields/data/fields.ts'
import { beginningOf, begunOn, eachOnce } from '../../fields/data/passedOnCrops.ts'
import { standBeside } from './enteredCrops.ts'
import { latest } from './harvests.ts'
import { cropsIn, isElsewhere, isOfOthers, type OtherLand } from './landOverTime.ts'
import { harvestEnd, seasonPeriod } from './season.ts'

const end = ({ valid_to }: FieldCrop) => valid_to?.getTime() ?? -Infinity

/** The latest end first, as everywhere where crops of a field are listed. */
export const byLatestEnd = (one: FieldCrop, other: FieldCrop): number =>
  end(other) - end(one) ||
  (other.covered_area ?? 0) - (one.covered_area ?? 0) ||
  other.valid_from.getTime() - one.valid_from.getTime() ||
  (one._id > other._id ? -1 : 1)

/**
 * Out of all crops on the land of a field what grew there by a season, each once; and where it has become others what grows on them in
 * that season, as the plan of last year shows the fields of its summer.
 */
export function grownOnLand(crops: readonly FieldCrop[], land: OtherLand, year: number): FieldCrop[] {
  const [former, later] = [land.former, land.later].map(places => places.map(({ _id }) => _id)) as [string[], string[]]
  const isLater = ({ land_area_id = '' }: FieldCrop) => later.includes(land_area_id)
  const there = cropsIn(year, crops)
  const until = crops.filter(crop => !isLater(crop) && !isElsewhere(crop, land, crops))
  const grown = former.length ? grownBySeason(until, former, year) : until.sort(byLatestEnd)
  const inSeason = cropsIn(year, grown)
  // each part goes on with the crop of the whole
  for (const crop of there.filter(isLater).sort(byLatestEnd))
    if (
      !isForAnInstant(crop) &&
      !isOfOthers(crop, land, crops) &&
      !inSeason.some(other => other.crop_id === crop.crop_id && overlaps(other, crop))
    )
      inSeason.push(crop)
  return later.length ? inSeason : grown
}

/** What went on through a division or a joining is there by its record on the field of that time. */
function grownBySeason(crops: readonly FieldCrop[], former: readonly string[], year: number): FieldCrop[] {
  const { to } = seasonPeriod(year)
  const later = crops.filter(({ valid_to }) => valid_to && valid_to > to)
  const sinceSown = (crop: FieldCrop) => ({ ...crop, valid_from: begunOn(crop, crops) })
  const once = eachOnce(crops, former)
    .map(crop => beginningOf(crop, later))
    // clover of former years may have made way as soon as it came with its land
    .filter(crop => !isForAnInstant(crop))
  const grown: FieldCrop[] = []
  for (const crop of once.sort(byLatestEnd)) {
    // fields that were joined may all have had wheat
    const isListed = (other: FieldCrop) => other.crop_id === crop.crop_id && overlaps(sinceSown(other), sinceSown(crop))
    if (!former.includes(crop.land_area_id ?? '') || !grown.some(isListed)) grown.push(crop)
  }
  return grown
}

export interface SeasonCrop {
  fieldCrop: FieldCrop
  /** Another crop of the field grows at the same time, and not on another part of it. */
  clashes: boolean
}

/** What a field has in a season, out of all crops of its land. */
export function cropsOfSeason(
  crops: readonly FieldCrop[],
  year: number,
  field: Parameters<typeof standBeside>[2] & Pick<Field, '_id'>,
  onlyCrop?: string,
): SeasonCrop[] {
  const grown = cropsIn(year, crops)
  const clashes = (crop: FieldCrop) =>
    crop.land_area_id === field._id &&
    grown.some(
      other =>
        other._id !== crop._id &&
        other.land_area_id === crop.land_area_id &&
        overlaps(other, crop) &&
        !standBeside(crop, other, field),
    )
  return grown
    .filter(({ crop_id }) => !onlyCrop || crop_id === onlyCrop)
    .map(fieldCrop => ({ fieldCrop, clashes: clashes(fieldCrop) }))
}

/**
 * When a further crop of a season can grow: after the one that is harvested last, or before one that stands into the next
 * season. One that was entered for the whole year has its land free after the usual harvest, and is ended then.
 */
export function freeIn(crops: readonly FieldCrop[], year: number): { from: Date; to: Date } | undefined {
  const { from, to } = seasonPeriod(year)
  const harvest = dayOf(harvestEnd(year))
  const grown = cropsIn(year, crops).map(crop => {
    const { valid_from, valid_to, passed_on } = crop
    const begins = dayOf(begunOn(crop, crops))
    // what came with its land in autumn was there for a day
    const gone = latest([harvest, dayOf(valid_from)])
    // what went on with its land left the field on the day on which others began
    const ends = valid_to && dayOf(passed_on ? addDays(valid_to, -1) : valid_to)
    return { begins, ends: ends === dayOf(to) && begins <= harvest ? gone : ends }
  })
  // from the season's last day back, over what stands there
  let last = dayOf(to)
  while (grown.length && last >= dayOf(from)) {
    const before = grown.filter(({ begins }) => begins <= last)
    const there = before.filter(({ ends }) => !ends || ends >= last)
    if (!there.length) {
      const lastEnd = latest(before.map(({ ends }) => ends!))
      const free = lastEnd ? addDays(startOfDay(lastEnd), 1) : from
      return { from: free < from ? from : free, to: startOfDay(last) }
    }
    const firstThere = there.map(({ begins }) => begins).sort()[0]!
    last = dayOf(addDays(startOfDay(firstThere), -1))
  }
  return undefined
}

/** The same out of all crops on the land of a field: what that grew as another one was there, also where it was deleted since. */
export const freeOnLand = (crops: readonly FieldCrop[], land: OtherLand, year: number) =>
  freeIn([...grownOnLand(crops, land, year), ...crops.filter(wentOnFrom(land))], year)
const wentOnFrom =
  ({ former }: OtherLand) =>
  ({ passed_on, land_area_id }: FieldCrop) =>
    !!passed_on && former.some(({ _id }) => _id === land_area_id)
