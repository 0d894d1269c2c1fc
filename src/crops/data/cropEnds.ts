// How long a crop is on its field, and which works were for it, as the farmer's entries say it only roughly. In this order:
//
//   crops side by side    `areBeside`, `ofHectares`: which of them a work on so many hectares was for
//   harvests              `ripeFrom`, `isHarvestOf`: whose each was
//   what comes after it   `shareBeside`, `nextAfter`: how much of the field a crop has, and which one takes its place
//   its end               `lastDayOf` for works on the crop, `groundFreeFrom` for works on the ground, `reapedFrom` for spraying
import { type Day, dayOf } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { isAnnual, isReapedInAutumn, isReapedInSummer, lastHarvestBy, leavesBy, ripeIn } from './annualCrops.ts'
import { ALWAYS, aYearBefore, daysAfter, latest, yearIn } from './harvests.ts'

/** A crop on a field as somebody has entered it. */
export interface Entered {
  cropId: string
  /** As harvests name it. */
  cropName?: string | undefined
  sown: Day
  /** Last day of the entry; none where it is open. */
  end: Day | undefined
  /** Clover and grass grow on after each cut. */
  isMown?: boolean
  /** How much of the field it is on, where that is known. */
  share?: number
  /** Last day of work for it, once that is known. */
  last?: Day | undefined
  /** Later years in which it may have been sown again, once they are known. */
  again?: readonly number[]
  /** Days on which it was sown, where somebody has written that down. */
  sowings?: readonly Day[]
  /** Days since which something is known to have grown there that nobody has entered. */
  unentered?: readonly Day[]
}

type Dated = Pick<FieldCrop, 'crop_id' | 'crop_name' | 'valid_from' | 'valid_to'>
export const entered = ({ crop_id, crop_name, valid_from, valid_to }: Dated): Entered => ({
  cropId: crop_id,
  cropName: crop_name,
  sown: dayOf(valid_from),
  end: valid_to ? dayOf(valid_to) : undefined,
})

/** A harvest that somebody has written down. */
export interface Reaping {
  from_date: Date
  to_date: Date
  /** What the harvest says that it brought: a crop by its code, or a product by its name. */
  cropId?: string | undefined
  product?: string | undefined
  /** How much of the field was harvested, where that is known. */
  share?: number | undefined
  /** It was mown or grazed. */
  isCut?: boolean
}

/** What is sown from September on is ripe next summer; before that the end of the entry tells it from a catch crop. */
const isRipeNextSummer = ({ sown, end }: Pick<Entered, 'sown' | 'end'>) =>
  end ? sown.slice(5) >= '07-01' && yearIn(end) > yearIn(sown) : sown.slice(5) >= '09-01'

const earliest = (days: readonly (Day | undefined)[]): Day | undefined => days.filter(day => !!day).sort()[0]

/**
 * From when on a harvest can be this crop's. Entries are dated roughly: what is harvested in the first month of one was
 * grown before it. What stands for weeks only, such as radishes, is ripe in the last two of them.
 */
export function ripeFrom(crop: Pick<Entered, 'sown' | 'end'>): Day {
  if (isRipeNextSummer(crop)) return `${yearIn(crop.sown) + 1}-01-01`
  return earliest([daysAfter(crop.sown, 30), crop.end && daysAfter(crop.end, -14)])!
}

/**
 * Whether crops on so much of a field in all fit on it side by side. They may have somewhat more hectares than the field,
 * which was measured anew, or is less than the fields that it was joined from.
 */
export const fitBeside = (share: number): boolean => share < 1.15

export const areBeside = (one: Pick<Entered, 'share'>, other: Pick<Entered, 'share'>): boolean =>
  fitBeside((one.share ?? 1) + (other.share ?? 1))

/** What crops leave of a field is a matter of measuring, up to this share of it. */
export const TRACE = 0.05

/** How much of a field these parts have, and how much none of them has. */
export const sumOfShares = (parts: readonly [unknown, number][]): number =>
  parts.reduce((sum, [, share]) => sum + share, 0)
export const restOf = (parts: readonly [unknown, number][]): number =>
  sumOfShares(parts) > 1 - TRACE ? 0 : 1 - sumOfShares(parts)

/** Whoever leaves out headlands and wet corners still works so much of a crop. */
export const LEAST_WORKED = 0.8
/** Hectares that differ by less are the same ones. */
const EXACTLY = 0.02

/**
 * Of the parts of a field the one whose hectares are nearest to those that were worked: it has the whole work. These are mostly
 * somewhat less than the crop has. More than it has is another's, if that has room for them, and counts double if none has: the field
 * was measured anew since. Where several are as near, the first shares it evenly with those others that were sown by then, as nobody
 * knows which of them it was. None has it if it was on just the land beside them. These are shares of the work.
 *
 * In any other case all have it, with their shares of the field: some of any crop was worked, or all of the field.
 */
export function ofHectares<T>(
  parts: [T, number][],
  worked: number | undefined,
  isSown: (crop: T) => boolean = () => true,
): [T, number][] {
  if (worked === undefined) return parts
  const misfit = (share: number) => (worked > share ? 2 * (worked / share - 1) : 1 - worked / share)
  const mayBeAll = ([, share]: [T, number]) => misfit(share) < 1 - LEAST_WORKED + EXACTLY / 2
  const withRoom = parts.filter(part => mayBeAll(part) && worked < part[1] * (1 + TRACE))
  const possible = withRoom.length ? withRoom : parts.filter(mayBeAll)
  const nearest = Math.min(...possible.map(([, share]) => misfit(share)))
  if (misfit(restOf(parts)) < Math.min(nearest, EXACTLY)) return []
  if (!possible.length || misfit(1) < nearest) return parts
  const [[crop] = [], ...others] = possible.filter(([, share]) => misfit(share) < nearest + EXACTLY / 2)
  const alike = others.flatMap(([other]) => (isSown(other) ? other : []))
  return [crop!, ...alike].map(each => [each, 1 / (1 + alike.length)])
}

/**
 * Those crops that alone may have had a work, by one name: of 6 ha of rape, 2 ha of wheat and 2 ha of barley work on 2 ha was for
 * the wheat or the barley. Nothing where it may have been for any crop there.
 */
export const someOf = (meant: readonly { _id: string }[], there: readonly unknown[]): string | undefined =>
  meant.length && meant.length < there.length
    ? meant
        .map(({ _id }) => _id)
        .sort()
        .join(' ')
    : undefined

/** Whether the harvest says that it brought this crop. */
export const isNamedBy = (
  { cropId, product }: Pick<Reaping, 'cropId' | 'product'>,
  crop: Pick<Entered, 'cropId' | 'cropName'>,
): boolean => (cropId ? crop.cropId === cropId : !!product && crop.cropName?.toLowerCase() === product.toLowerCase())

/** So many days after the end of its entry a harvest can still be the crop's own. */
export const LATE = 30
/** And so many where the harvest names it, or nothing else there is ripe: maize for grain waits for frost. */
export const VERY_LATE = 90

/** Some have ended beet or maize with August, to enter wheat from September, and lift them in October. */
function daysLate(crop: Entered, onField: readonly Entered[], day: Day): number {
  // who has ended potatoes with June has dug them by July
  if (!isReapedInAutumn(crop) || !crop.end || crop.end.slice(5) < '08-01') return LATE
  const next = nextAfter(crop, onField)
  return next && ripeFrom(next) <= day ? LATE : VERY_LATE
}

/** Whether a harvest on that day finds the crop on the field, though its entry may have ended. */
export const isStillThere = (crop: Entered, onField: readonly Entered[], day: Day, late?: number): boolean =>
  crop.sown < day && (!crop.end || day <= daysAfter(crop.end, late ?? daysLate(crop, onField, day)))

/** In the mountains wheat is ripe in September, and whoever enters such an end knows it. */
const isLate = ({ end }: Entered, year: number) => !!end?.startsWith(`${year}-09`)

/** Whether it has left what was sown under it, however long the registry lets it run. */
function hasLeftClover(crop: Entered, onField: readonly Entered[], day: Day): boolean {
  const year = yearIn(day)
  const isOver = day >= `${year}-09-01` && crop.sown < `${year}-07-01` && !isLate(crop, year)
  return isOver && isReapedInSummer(crop) && onField.some(each => !isAnnual(each) && ripeFrom(each) <= day)
}

/** In its first summer: who mows before takes the crop above it. */
const firstHay = (sown: Day): Day => `${yearIn(sown) + (sown.slice(5) < '07-01' ? 0 : 1)}-07-01`

/** Of crops that stand together the clover and grass under others, once hay is made of them. */
export function hayUnder<C extends Pick<Entered, 'sown' | 'share' | 'isMown'>>(crops: readonly C[], day: Day): C[] {
  const there = crops.filter(({ sown }) => sown <= day)
  const isUnderOthers = !fitBeside(there.reduce((sum, { share = 1 }) => sum + share, 0))
  return isUnderOthers ? crops.filter(({ isMown, sown }) => isMown && firstHay(sown) <= day) : []
}

/**
 * Whether a harvest was this crop's. It is what it names, if that stood there; else all that did. Of crops side by side it
 * is the one that has as many hectares.
 */
export function isHarvestOf(crop: Entered, onField: readonly Entered[], harvest: Reaping): boolean {
  const day = dayOf(harvest.to_date)
  if (day < crop.sown) return false
  const lately = (late?: number) => onField.filter(each => isStillThere(each, onField, day, late))
  const there = lately()
  const hay = harvest.isCut ? hayUnder(there, day) : []
  if (hay.length) return hay.includes(crop)
  if (harvest.isCut && !crop.isMown && !isTakenGreen(crop, onField, day)) return false
  const named = [there, lately(VERY_LATE)].map(crops => crops.filter(each => isNamedBy(harvest, each)))
  const meantByName = named.find(crops => crops.length)
  if (meantByName) return meantByName.includes(crop)
  if (hasLeftClover(crop, there, day)) return false
  const sideBySide = there.filter(one => there.some(other => areBeside(one, other)))
  const ofSize = ofHectares(
    sideBySide.map((one): [Entered, number] => [one, one.share ?? 1]),
    harvest.share,
  )
  return ofSize.length !== 1 || ofSize.some(([meant]) => meant === crop || !areBeside(crop, meant))
}

/**
 * The harvests that were this crop's. What is mown or grazed bit by bit is gone with half of it: in wheat somebody mows the
 * edges alone.
 */
export function ownHarvests(crop: Entered, onField: readonly Entered[], harvests: readonly Reaping[]): Reaping[] {
  const own = harvests.filter(harvest => isHarvestOf(crop, onField, harvest))
  const cutUntil = (day: Date) =>
    own.reduce((sum, { isCut, to_date, share = 1 }) => (isCut && to_date <= day ? sum + share : sum), 0)
  return own.filter(({ isCut, to_date }) => !isCut || crop.isMown || cutUntil(to_date) >= (crop.share ?? 1) / 2)
}

/** Whether clover or grass was sown under a crop that stood there. */
const isUnder = (other: Entered, crop: Entered) => !!other.isMown && other.sown >= crop.sown

/** What is sown in spring stands on the land by then, and nothing sown in autumn has been harvested. */
const MAIN_CROPS_STAND = '06-15'

/**
 * How much of a field a crop has that was entered for all of it: what those on a part of it leave, if they stand there in the
 * year of its harvest. Nobody sows a winter crop in spring where another one has stood beside it until then.
 */
export function shareBeside(crop: Entered, onParts: readonly Entered[]): number {
  const { share = 1 } = crop
  if (crop.isMown) return share
  const ripe = ripeFrom(crop)
  const year = yearIn(ripe)
  const summer = `${year}-${MAIN_CROPS_STAND}`
  const isThereOn = (day: Day) => (other: Entered) => other.sown <= day && (!other.end || day <= other.end)
  const others = onParts.filter(other => other.cropId !== crop.cropId && !isUnder(other, crop))
  const left = (there: readonly Entered[]) => restOf(there.map(other => [other, other.share ?? 1])) || 1

  // beside what is sown late it is what stands there a month after that: not barley, whose entry may run to the end of the year
  const isBesideLate = (other: Entered) =>
    ripe > summer && isThereOn(ripe)(other) && (other.sown > summer || !isReapedInSummer(other))
  const late = others.filter(isBesideLate)
  if (crop.sown > summer) return Math.min(share, left(late))

  const isThereInSummer = isThereOn(summer)
  // what has left the land by then had beside it what stood there all the time
  const stoodBeside = ({ sown, end }: Entered) => sown <= crop.sown && (!end || crop.end! <= end)
  const inSummer = others.filter(isThereInSummer(crop) ? isThereInSummer : stoodBeside)
  const isThereInWinter = ({ sown, end }: Entered) => yearIn(sown) < year && (!end || year <= yearIn(end))
  const inWinter = isThereInWinter(crop) ? others.filter(isThereInWinter) : []
  return Math.min(share, left(late), left(inSummer), left(inWinter))
}

/**
 * The crop that took this one's place. Clover of the same season is undersown, and the same crop entered twice. What is mown
 * goes on beside a crop on some of its land.
 */
export function nextAfter(crop: Entered, others: readonly Entered[]): Entered | undefined {
  const { cropId, sown, end } = crop
  const isSummers = sown.slice(5) < '07-01' || (!!end && yearIn(end) === yearIn(sown))
  const nextSeason = `${yearIn(sown) + (isSummers ? 0 : 1)}-07-01`
  const isNext = (other: Entered) =>
    other.sown > sown &&
    !areBeside(crop, other) &&
    (other.sown >= nextSeason || (!other.isMown && other.cropId !== cropId))
  const later = others.filter(isNext).sort((one, other) => (one.sown < other.sown ? -1 : 1))
  const ofSeason = (first: Entered) => later.filter(other => yearIn(ripeFrom(other)) === yearIn(ripeFrom(first)))
  return later.find(first => !crop.isMown || haveLandOf(crop, ofSeason(first)))
}

/** Whether these are on all the land of a crop, as far as measuring goes. */
export const haveLandOf = ({ share = 1 }: Pick<Entered, 'share'>, others: readonly Pick<Entered, 'share'>[]): boolean =>
  fitBeside(share / others.reduce((sum, other) => sum + (other.share ?? 1), 0))

/**
 * Whether a crop is mown or grazed in place of a harvest: rye that makes way for maize before it is ripe, barley over clover,
 * or mustard in autumn. Sheep in winter do rye good.
 */
function isTakenGreen(crop: Entered, onField: readonly Entered[], day: Day): boolean {
  const next = nextAfter(crop, onField)
  if (!isAnnual(crop) || (next && next.sown <= day)) return false
  if (crop.sown.slice(5) >= '07-01' && !isRipeNextSummer(crop)) return true
  const year = yearIn(ripeFrom(crop))
  const until = earliest([crop.end, next?.sown])
  if (until && until < ripeIn(year, crop)) return day >= `${year}-04-01`
  // by autumn what is mown there is the clover alone, which some enter only for the next year
  const hasLeft = isReapedInSummer(crop) && day >= `${year}-09-01`
  return day >= `${year}-06-01` && !hasLeft && onField.some(other => isUnder(other, crop) && !areBeside(crop, other))
}

/**
 * The entry up to its own harvest, where that came a little later than somebody had entered. A harvest that names no crop of
 * the field, as both barleys may have one heap, is for what stood there, until the next crop is ripe.
 */
export function untilHarvest<C extends Entered>(crop: C, others: readonly Entered[], harvests: readonly Reaping[]): C {
  const { end } = crop
  if (!end || crop.isMown) return crop
  const next = nextAfter(crop, others)
  const isOfField = (harvest: Reaping) => [crop, ...others].some(each => isNamedBy(harvest, each))
  const isOwn = (harvest: Reaping, day: Day) =>
    isOfField(harvest) || (harvest.product && !harvest.cropId)
      ? isNamedBy(harvest, crop)
      : !(next && ripeFrom(next) <= day)
  const days = harvests.map(harvest => ({ harvest, day: dayOf(harvest.to_date) }))
  const latestOf = (harvest: Reaping, day: Day) =>
    daysAfter(end, isNamedBy(harvest, crop) ? VERY_LATE : daysLate(crop, others, day))
  const late = days.filter(({ harvest, day }) => day > end && day <= latestOf(harvest, day) && isOwn(harvest, day))
  return late.length ? { ...crop, end: latest(late.map(({ day }) => day)) } : crop
}

/**
 * The last day whose work is for this crop. Entries of the registry run to the end of the year, but what is spread after
 * the harvest is for the next crop. Where nobody has written the harvest down, the next crop's entry ends this one, and
 * the time of year does. A harvest that names the crop is its own, however early the next one was entered.
 */
export function lastDayOf(
  crop: Entered,
  others: readonly Entered[],
  harvests: readonly Day[],
  named: readonly Day[] = [],
): Day | undefined {
  const { cropId, sown, end, isMown } = crop
  const next = nextAfter(crop, others)
  const until = earliest([end, next?.sown])
  if (!until && !isAnnual(crop)) return undefined
  const since = latest([ripeFrom(crop), until ? aYearBefore(until) : sown])!
  const lastBefore = (later: Entered | undefined) => earliest([end, later && ripeFrom(later)]) ?? ALWAYS.to
  const last = lastBefore(next)
  const ofSame = others.filter(other => other.cropId === cropId)
  const lastNamed = lastBefore(nextAfter(crop, ofSame))
  const isOwn = (day: Day) => day >= since && day <= (named.includes(day) ? lastNamed : last)
  const harvest = isMown ? undefined : latest(harvests.filter(isOwn))
  if (harvest || !until) return harvest
  const year = lastHarvestBy(until)
  const hasLeft = sown < `${year}-07-01` && !isLate(crop, year)
  return earliest([end, next && daysAfter(next.sown, -1), hasLeft && isAnnual(crop) ? leavesBy(year, crop) : undefined])
}

/** Days before a sowing in which the ground is made ready for it. */
export const READYING = 14

/** Days in which a field is harvested. What was taken from some of it before is an early crop, and the rest is fed on. */
const HARVEST_TAKES = 21

/** Since which day a crop was reaped that was harvested on its last one. */
function reapedOn(to: Day, crop: Entered, harvests: readonly Reaping[]): Day | undefined {
  const reaped = crop.isMown ? [] : harvests.map(({ to_date }) => dayOf(to_date))
  if (!reaped.includes(to)) return undefined
  // land harvested in two goes is worked after the first, and so it is before somebody fetches the straw
  const since = latest([ripeFrom(crop), daysAfter(to, -HARVEST_TAKES)])!
  const goes = reaped.filter(day => day >= since && day <= to)
  const first = isAnnual(crop) && earliest(goes)
  return lastBegun(harvests.filter(({ to_date }) => dayOf(to_date) === (first || to)))
}

/** When grass was last cut that makes way for another crop: nobody feeds it any more. */
function cutBefore(next: Entered | undefined, to: Day, crop: Entered, harvests: readonly Reaping[]): Day | undefined {
  const isPloughedIn = crop.isMown && crop.last === to && next && !next.isMown && aYearBefore(next.sown) < to
  const cuts = harvests.filter(({ to_date }) => dayOf(to_date) <= to && dayOf(to_date) > aYearBefore(to))
  return isPloughedIn && cuts.length ? lastBegun(cuts) : undefined
}

/** When nobody has written down a harvest: what is nearly ripe, or makes way in a few days, is neither fed nor tilled. */
function nearlyOver(next: Entered | undefined, to: Day, crop: Entered): Day | undefined {
  const ripe = ripeIn(yearIn(to), crop)
  const readied = next && next.cropId !== crop.cropId && daysAfter(next.sown, -READYING)
  const day = earliest([
    readied && readied <= to ? readied : undefined,
    isAnnual(crop) && crop.sown < `${yearIn(to)}-07-01` && ripe <= to ? ripe : undefined,
  ])
  return day && day > crop.sown ? day : undefined
}

/** Whether some hectares of a crop have made way, while the `rest` of them grew on: each has a record, both from its sowing on. */
export const isRestOf = (part: Entered, rest: Entered): boolean =>
  rest.cropId === part.cropId && rest.sown === part.sown && !!part.end && (!rest.end || rest.end > part.end)

/** Whether they have made way for this crop. */
export const madeWayFor = (next: Entered, part: Entered, onField: readonly Entered[]): boolean =>
  !!part.end && next.sown === daysAfter(part.end, 1) && onField.some(rest => isRestOf(part, rest))

/** From which day on the ground is worked for the next crop, though this one may be there for other work until its last day. */
export function groundFreeFrom(
  crop: Entered,
  to: Day,
  others: readonly Entered[],
  harvests: readonly Reaping[],
): Day | undefined {
  const later = others.filter(other => other.sown > to && (!areBeside(crop, other) || madeWayFor(other, crop, others)))
  const next = later.sort((one, other) => (one.sown < other.sown ? -1 : 1))[0]
  return reapedOn(to, crop, harvests) ?? cutBefore(next, to, crop, harvests) ?? nearlyOver(next, to, crop)
}

/** From which day on nothing of the crop is left to be sprayed. */
export function reapedFrom({ isMown }: Entered, to: Day, harvests: readonly Reaping[]): Day | undefined {
  const onLastDay = isMown ? [] : harvests.filter(({ to_date }) => dayOf(to_date) === to)
  return onLastDay.length ? lastBegun(onLastDay) : undefined
}

const lastBegun = (harvests: readonly Reaping[]) => latest(harvests.map(({ from_date }) => dayOf(from_date)))
