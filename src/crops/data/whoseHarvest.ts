// Whose a harvest was, by the crops' entries, which say only roughly when each was on its field: what stood beside it, and what came next.
import { type Day, dayOf } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { isAnnual, isReapedInAutumn, isReapedInSummer, ripeIn } from './annualCrops.ts'
import { daysAfter, yearIn } from './harvests.ts'
import { areBeside, fitBeside, haveLandOf, LEAST_WORKED, ofHectares, restOf } from './sharedField.ts'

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

export const earliest = (days: readonly (Day | undefined)[]): Day | undefined => days.filter(day => !!day).sort()[0]

/**
 * From when on a harvest can be this crop's. Entries are dated roughly: what is harvested in the first month of one was
 * grown before it. What stands for weeks only, such as radishes, is ripe in the last two of them.
 */
export function ripeFrom(crop: Pick<Entered, 'sown' | 'end'>): Day {
  if (isRipeNextSummer(crop)) return `${yearIn(crop.sown) + 1}-01-01`
  return earliest([daysAfter(crop.sown, 30), crop.end && daysAfter(crop.end, -14)])!
}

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
export function daysLate(crop: Entered, onField: readonly Entered[], day: Day): number {
  // who has ended potatoes with June has dug them by July
  if (!isReapedInAutumn(crop) || !crop.end || crop.end.slice(5) < '08-01') return LATE
  const next = nextAfter(crop, onField)
  return next && ripeFrom(next) <= day ? LATE : VERY_LATE
}

/** Whether a harvest on that day finds the crop on the field, though its entry may have ended. */
export const isStillThere = (crop: Entered, onField: readonly Entered[], day: Day, late?: number): boolean =>
  crop.sown < day && (!crop.end || day <= daysAfter(crop.end, late ?? daysLate(crop, onField, day)))

/** In the mountains wheat is ripe in September, and whoever enters such an end knows it. */
export const isLate = ({ end }: Entered, year: number) => !!end?.startsWith(`${year}-09`)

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

/**
 * Those of a crop's own harvests that may have been its last. What is cut green on a part of it, or dug early, leaves the rest to grow
 * on, and headlands don't count.
 */
export function mayHaveEnded(crop: Entered, harvests: readonly Reaping[]): Reaping[] {
  const takenBy = (day: Date) =>
    harvests.reduce(
      (sum, { to_date, share = 1 }) =>
        to_date <= day && to_date.getFullYear() === day.getFullYear() ? sum + share : sum,
      0,
    )
  const isRipe = (day: Day) => !isAnnual(crop) || day >= ripeIn(yearIn(day), crop)
  return harvests.filter(
    ({ isCut, to_date }) => isCut || isRipe(dayOf(to_date)) || takenBy(to_date) >= LEAST_WORKED * (crop.share ?? 1),
  )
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
