// Which crop has ended where something was sown on a part of its field: rape that had frozen there, or clover that was ploughed. It is
// the one that would have ended, had all of the field been sown, and that had these hectares. Nobody is told that it has where the
// land had been bare, or may have had several crops.

import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf, startOfDay } from '../../core/data/dates.ts'
import { isAnnual, ripeIn } from '../../crops/data/annualCrops.ts'
import { entered, fitBeside, isNamedBy, ofHectares, type Reaping, ripeFrom, TRACE } from '../../crops/data/cropEnds.ts'
import { yearIn } from '../../crops/data/harvests.ts'
import { isBeforeSummer } from '../../crops/data/season.ts'
import { overlaps } from './daysOfSown.ts'
import { begunOn, type Fate, fateOf, type Recorded, type Sowing } from './fateOfCrop.ts'

/** A crop of which some land may have made way for others since a sowing: that was still its own then. */
type Standing = Recorded & { madeWaySince?: number }
interface Found<C> {
  crop: C
  /** How much of the field it has until the sowing. */
  share: number
}
interface Judged<C> extends Found<C> {
  fate: Fate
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

/** The crops that may have stood where something was sown; one that was recorded for all of the field has what the others leave. */
function cropsThere<C extends Standing>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): Judged<C>[] {
  const { day } = sowing
  const there = recorded.flatMap(crop => {
    if (!overlaps(crop, { valid_from: startOfDay(day), valid_to: day }) || isRipe(crop, day)) return []
    const fate = fateOf(crop, { ...sowing, share: undefined }, harvestsThere(crop, sowing, harvests))
    return fate === 'makes way' || fate === 'may be there' ? { crop, fate } : []
  })
  const onParts = there.reduce((sum, { crop }) => sum + (crop.share ?? 0), 0)
  return there.map(each => ({ ...each, share: each.crop.share ?? Math.max(0, 1 - onParts) }))
}

/** Whether most of the land had been left bare: wheat was sown on 6 of 10 ha, and barley in spring on the other 4. */
function wasBare(there: readonly Judged<Standing>[], { share = 1 }: Sowing): boolean {
  const sown = there.map(({ crop, share: now }) => Math.min(now + (crop.madeWaySince ?? 0), crop.sownShare ?? 1))
  return 1 - sown.reduce((sum, part) => sum + part, 0) > share / 2
}

/** Who sows peas beside the barley of this spring has them where more of the rape has frozen. */
function fromFormerSeason<C extends Recorded>(making: readonly Found<C>[], { day }: Sowing): readonly Found<C>[] {
  const season = instantAt(yearOf(day), isBeforeSummer(day) ? 1 : 7)
  const older = making.filter(({ crop }) => begunOn(crop) <= season)
  return older.length ? older : making
}

/**
 * Those that had as much land as was sown. Of 8 ha of clover and 2 ha of wheat 4 ha of barley can only stand on the clover's, though
 * tracks that overlap tell somewhat more hectares; on 2 ha it stands where the wheat was.
 */
function ofSize<C extends Recorded>(making: readonly Found<C>[], { share = 1 }: Sowing): readonly Found<C>[] {
  const large = making.filter(each => each.share > share - 2 * TRACE)
  if (large.length === 1) return large
  const alike = ofHectares(
    making.map((each): [Found<C>, number] => [each, each.share]),
    share,
  )
  return alike.map(([each]) => each)
}

export function cropMakingWay<C extends Standing>(
  sowing: Sowing,
  recorded: readonly C[],
  harvests: readonly Reaping[],
): Found<C> | undefined {
  const there = cropsThere(sowing, recorded, harvests)
  if (wasBare(there, sowing)) return undefined
  const making = there.filter(({ fate }) => fate === 'makes way')
  const [found, ...others] = ofSize(fromFormerSeason(making, sowing), sowing)
  return others.length ? undefined : found
}
