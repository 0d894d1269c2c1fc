// From which crops the land is that something was sown on, where that is a part of their field: rape had frozen there, or clover was
// ploughed. Only those can have lost land that would have ended, had all of the field been sown. The sown crop is given
//
//   1. what was bare, or harvested by then, unless a crop had just as many hectares
//   2. the land of the former season's crops: first of one that had just as many hectares, then of what has stood there longest
//   3. that of this season's, in the same order
//
// Nobody knows it for sure, so whoever writes the sowing down is asked, and reads the crop's name.

import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf, startOfDay } from '../../core/data/dates.ts'
import { isAnnual, ripeIn } from '../../crops/data/annualCrops.ts'
import { fitBeside, ofHectares, TRACE } from '../../crops/data/sharedField.ts'
import { entered, isNamedBy, type Reaping, ripeFrom } from '../../crops/data/whoseHarvest.ts'
import { yearIn } from '../../crops/data/harvests.ts'
import { isBeforeSummer } from '../../crops/data/season.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import { begunOn, type Fate, fateOf, type Recorded, type Sowing } from './fateOfCrop.ts'

/** A crop of which some land may have made way for others since a sowing: that was still its own then. */
type Standing = Recorded & { madeWaySince?: number }
interface OnPart<C> {
  crop: C
  /** How much of the field it has until the sowing. */
  share: number
}
interface WithFate<C> extends OnPart<C> {
  /** Nothing for what was harvested by then. */
  fate: Fate | undefined
}
interface Loss<C> extends OnPart<C> {
  /** How much of the field the sown crop takes from this one. */
  taken: number
}

/** What is sown on a ripe crop follows its harvest: rape in August takes nothing from wheat. */
const isRipe = (crop: Recorded, day: Date): boolean =>
  isAnnual({ cropId: crop.crop_id }) && dayOf(day) >= ripeIn(yearIn(ripeFrom(entered(crop))), { cropId: crop.crop_id })

/**
 * The harvests that may tell what became of a crop where something was sown. Of 10 ha of rape 6 ha were harvested in July: that
 * doesn't say that there still was any where 4 ha of barley had been sown in March. Clover is cut several times on the same land.
 */
function harvestsThere(crop: Recorded, { day, share = 1 }: Sowing, harvests: readonly Reaping[]): readonly Reaping[] {
  const later = harvests.filter(harvest => harvest.to_date > day && isNamedBy(harvest, entered(crop)))
  const shares = later.map(harvest => harvest.share ?? 1)
  const reaped = isAnnual({ cropId: crop.crop_id })
    ? shares.reduce((sum, part) => sum + part, 0)
    : Math.max(0, ...shares)
  return fitBeside(reaped + share) ? harvests.filter(harvest => !later.includes(harvest)) : harvests
}

/** The crops on the field at a sowing; one that was recorded for all of it has what the others leave. */
function cropsThere<C extends Standing>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): WithFate<C>[] {
  const { day } = sowing
  const there = recorded.filter(crop => overlaps(crop, { valid_from: startOfDay(day), valid_to: day }))
  const onParts = there.reduce((sum, { share = 0 }) => sum + share, 0)
  return there.map(crop => {
    const fate = fateOf(crop, { ...sowing, share: undefined }, harvestsThere(crop, sowing, harvests))
    return {
      crop,
      fate: isRipe(crop, day) || fate === 'is gone' ? undefined : fate,
      share: crop.share ?? Math.min(Math.max(0, 1 - onParts), crop.sownShare ?? 1),
    }
  })
}

/** How much of the field was bare at a sowing: wheat was sown on 6 of 10 ha, and barley in spring on the other 4. */
function bareAt(there: readonly WithFate<Standing>[]): number {
  const sown = there.map(({ crop, share: now }) => Math.min(now + (crop.madeWaySince ?? 0), crop.sownShare ?? 1))
  return Math.max(0, 1 - sown.reduce((sum, part) => sum + part, 0))
}

/** Who sows peas beside the barley of this spring has them where more of the rape has frozen. */
const isOfFormerSeason = ({ crop }: OnPart<Recorded>, { day }: Sowing): boolean =>
  begunOn(crop) <= instantAt(yearOf(day), isBeforeSummer(day) ? 1 : 7)

/**
 * Those that had as much land as was sown. Of 8 ha of clover and 2 ha of wheat 4 ha of barley can only stand on the clover's, though
 * tracks that overlap tell somewhat more hectares; on 2 ha it stands where the wheat was.
 */
function ofSize<C extends Recorded>(crops: readonly OnPart<C>[], { share = 1 }: Sowing): readonly OnPart<C>[] {
  const large = crops.filter(each => each.share > share - 2 * TRACE)
  if (large.length === 1) return large
  const alike = ofHectares(
    crops.map((each): [OnPart<C>, number] => [each, each.share]),
    share,
  )
  return alike.map(([each]) => each)
}

/** Of each season those of the same size, and then what has stood there longest, as clover does. */
function likeliestFirst<C extends Recorded>(makingWay: readonly OnPart<C>[], sowing: Sowing): OnPart<C>[] {
  const byAge = [...makingWay].sort((one, other) => +begunOn(one.crop) - +begunOn(other.crop))
  const seasons = [true, false].map(isFormer => byAge.filter(each => isOfFormerSeason(each, sowing) === isFormer))
  return seasons.flatMap(crops => [...new Set([...ofSize(crops, sowing), ...crops])])
}

/**
 * Whether what is sown has the harvested land before that of a crop. Wheat on 6 ha, beside 4 ha of maize stubble, is where 6 ha of lucerne
 * were; had the maize left 6 ha, it would be on the stubble, unless that was wheat too.
 */
function isOnHarvested(harvested: number, isOwn: boolean, making: readonly OnPart<Recorded>[], sown: number): boolean {
  if (isOwn && making.some(({ share }) => Math.abs(share - sown) < TRACE)) return false
  const land = [harvested, ...making.map(({ share }) => share)]
  const [[nearest] = [], ...others] = ofHectares(
    land.map((share, i): [number, number] => [i, share]),
    sown,
  )
  return nearest === undefined || nearest === 0 || others.length > 0
}

/** The crops that lose land to a sown one, with how much each: until that has all it was sown on, or nothing is left to be taken. */
export function cropsLosingLand<C extends Standing>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): Loss<C>[] {
  const { share: sown = 1 } = sowing
  const there = cropsThere(sowing, recorded, harvests)
  const sumOf = (crops: readonly WithFate<C>[]) => crops.reduce((sum, { share }) => sum + share, 0)
  const standing = there.filter(({ fate }) => fate)
  // what was harvested may have been followed by others already, which may even have more land than there is
  const harvested = Math.min(1, sumOf(there)) - sumOf(standing)
  const bare = bareAt(there)
  const isMostlyOnBare = bare > sown / 2
  // tracks of the same land differ by that much
  const negligible = Math.min(2 * TRACE, sown / 2)
  // beside bare land a crop that was recorded for all of the field has what the others leave, and loses nothing
  const makingWay = standing.filter(({ crop, fate }) => fate === 'makes way' && (crop.share || !isMostlyOnBare))
  // and where more was sown than that land, it has lost the rest: of 6 ha of wheat 4 ha, for 8 ha of maize on 10 ha
  const isOnMore = sown > sumOf(makingWay) + TRACE && makingWay.some(({ crop }) => !crop.share)
  const onBare = isMostlyOnBare || isOnMore ? bare : 0
  const former = makingWay.filter(each => isOfFormerSeason(each, sowing))
  const isOwn = there.every(({ crop, fate }) => fate || crop.crop_id === sowing.crop_id)
  let missing = sown - onBare - (harvested < 0 || isOnHarvested(harvested, isOwn, former, sown) ? harvested : 0)
  return likeliestFirst(makingWay, sowing).flatMap(each => {
    if (missing < negligible) return []
    const taken = Math.min(missing, each.share)
    missing -= taken
    return { ...each, taken }
  })
}
