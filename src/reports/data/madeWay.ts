// What crops had of a field before others were sown into them: a work belongs to what stood there on its own day. Entries tell only
// what each crop has kept, so its sowings must tell what it had.
//
// Of 10 ha rape was sown on 5. In March 1 ha of it is frozen and gets barley, in April maize is sown on the other 5. What was spread on
// 5 ha in autumn was for the rape, though it has 4 now and the maize 5.
import type { Day } from '../../core/data/dates.ts'
import { READYING } from '../../crops/data/cropEnds.ts'
import { daysAfter } from '../../crops/data/harvests.ts'
import { areBeside } from '../../crops/data/sharedField.ts'
import type { Stand } from './whoseWork.ts'

/** A share of a field that one crop has taken from another, and the day from which it was made ready for that. */
export interface TakenLand {
  since: Day
  share: number
}

/** The land of a crop into which others were sown. */
export interface GaveWay {
  kept: number
  taken: readonly TakenLand[]
  /** What made way may have a record of its own. */
  records: readonly Stand[]
}

/** A sowing on some share of a field, with the records of the crop that it founded there. */
export interface Founding {
  share: number
  crops: ReadonlySet<Stand>
}

/** A smaller share of a field may be a matter of rounding. */
export const MEASURABLE = 0.02

/** Whether these are records of one crop. */
export const isSameCrop = ({ growing: one }: Stand, { growing: other }: Stand): boolean =>
  one === other || (one.crop.crop_id === other.crop.crop_id && one.sown === other.sown)

/** How much of the field others had when a crop was sown. */
function shareBefore(stands: readonly Stand[], records: readonly Stand[], day: Day): number {
  const there = stands.filter(other => !records.includes(other) && other.growing.sown <= day && day <= other.harvest.to)
  return there.reduce((sum, { growing }) => sum + growing.share, 0)
}

/**
 * Finds the crops that were sown on more than they have kept, and what has taken that: the crop that has just as many hectares, else
 * the first ones that were sown. Whatever these have besides was bare.
 */
export function findMadeWay(stands: readonly Stand[], foundings: readonly Founding[]): void {
  for (const stand of stands) {
    const { growing, harvest, sownOn } = stand
    if (!sownOn || growing.isMown || stand.gaveWay) continue
    const isAtOnce = (other: Stand) => other.harvest.from <= harvest.to && harvest.from <= other.harvest.to
    const records = stands.filter(other => isAtOnce(other) && isSameCrop(stand, other))
    const rest = records.at(-1)
    // whoever has entered its hectares knows them better than a sowing, which overlaps
    if (!rest || (records.length === 1 && growing.crop.covered_area)) continue
    const own = foundings.filter(({ crops }) => records.some(each => crops.has(each)))
    const sown = own.reduce((sum, { share }) => sum + share, 0)
    const kept = rest.growing.share
    let missing = Math.min(1, sown) - kept
    if (missing < MEASURABLE) continue

    const isInto = ({ growing: next }: Stand) =>
      !next.isMown && growing.sown < next.sown && next.sown <= rest.harvest.to && areBeside(rest.growing, next)
    const later = stands.filter(isInto).sort((one, other) => one.growing.sown.localeCompare(other.growing.sown))
    // what had room beside the crop when it was sown has hardly taken anything from that
    let room = 1 - Math.min(1, sown) - shareBefore(stands, records, growing.sown)
    const into = later.filter(({ growing: next }) => {
      const isBeside = next.share < room + MEASURABLE
      room -= next.share
      return !isBeside
    })
    const isAsMuch = (next: Stand) => Math.abs(next.growing.share - missing) < MEASURABLE
    const same = into.find(isAsMuch) ?? later.find(isAsMuch)
    const taken: TakenLand[] = []
    for (const next of same ? [same] : into.length ? into : later) {
      const share = Math.min(missing, next.growing.share)
      if (share < MEASURABLE) break
      const readied = daysAfter(next.growing.sown, -READYING)
      const since = next.growing.sownInto && next.harvest.from > readied ? next.harvest.from : readied
      next.took = { since, share }
      taken.push(next.took)
      missing -= share
    }
    for (const each of records) each.gaveWay = { kept, taken, records }
  }
}

/** Whether others have taken some of a crop's land only after that day. */
export const hadMore = ({ gaveWay }: Stand, day: Day): boolean => !!gaveWay?.taken.some(({ since }) => day < since)

/** How much of its field a record of a crop had on a day. */
export function shareOnDay(stand: Stand, day: Day): number {
  const { growing, gaveWay, took } = stand
  if (!gaveWay || !hadMore(stand, day)) return took && day < took.since ? growing.share - took.share : growing.share
  const had = gaveWay.taken.reduce((sum, { since, share }) => (day < since ? sum + share : sum), gaveWay.kept)
  const there = gaveWay.records.filter(({ harvest }) => day <= harvest.to)
  return (had * growing.share) / there.reduce((sum, each) => sum + each.growing.share, 0)
}
