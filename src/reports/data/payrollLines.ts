import { countedEnd } from '../../activities/data/workTime.ts'
import { addDays, type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { addUnder } from '../../platform/data.ts'
import { sharesOf } from './activitiesOnLand.ts'
import type { Corrected, EkosoftRowActivity, Multiplication, PayrollLine, StoredLine } from './payroll.ts'

/** A person as the accounting knows him, by the numbers in its lists. */
export interface Worker {
  cprac?: string | undefined
  prof?: string | undefined
  druhm?: string | undefined
  multiplication?: Multiplication | undefined
  /** Kč, of his type of wage. */
  rate?: number | undefined
}

/** A work that a person is paid for. */
export interface PaidWork {
  from: Date
  to: Date
  /** Those that are paid as this work. */
  minutes: number
  /** Missing for one that has just gone. */
  activity_id?: string | undefined
  /** What was entered, by its ids; for a merged record, those that it was made of. */
  works: readonly string[]
  activity_type: string
  isSecondary: boolean
  /** Kč an hour, where the farm keeps a rate for this person and work. */
  rate?: number | undefined
  /** Kč that the work was sold for. */
  price?: number | undefined
  prace?: string | undefined
  machine?: string | undefined
  typpr?: string | undefined
  /** Hectares by the crop that they were worked for, with the part of the farm that it is counted in. */
  land: readonly { crop?: string | undefined; vnitr?: string | undefined; hectares: number }[]
}

/** What the works of a person on one day, of one kind, with one machine and for one crop, come to. */
export interface MadeLine {
  key: string
  multiplication: Multiplication | undefined
  activities: EkosoftRowActivity[]
  works: string[]
  /** Its works stand in exported lines of the same day and kind. */
  isPaid: boolean
  /** Kč an hour that the farm keeps for the person himself. */
  personal_rate?: number | undefined
  line: PayrollLine
}

interface Group extends Pick<MadeLine, 'key' | 'activities' | 'works' | 'isPaid'> {
  work: PaidWork
  vnitr: string | undefined
  /** In hundredths, so that the lines of a person come to what attendance tells. */
  hours: number
  hectares: number
  /** Hellers. */
  price: number
}

/** Codes, machines and crops may be entered later on, and an exported line has to be known all the same. */
export const kindOf = ({ from, activity_type, isSecondary }: PaidWork): string =>
  [dayOf(from), activity_type, Number(isSecondary)].join('|')

/** What the lines of one kind of work and day have in common, whichever machine and crop each is for. */
export const kindIn = (key: string): string => key.split('|', 3).join('|')

const hectaresOf = ({ land }: PaidWork) => land.reduce((sum, { hectares }) => sum + hectares, 0)
const hasNoTimeLeft = ({ minutes, from, to }: PaidWork) => !minutes && to > from

/**
 * Hundredths of an hour that each work is paid for. Attendance gives the time of two works to one of them; whoever has
 * entered two fields of one morning as two works has worked on both.
 */
function hoursOf(works: readonly PaidWork[]): ReadonlyMap<PaidWork, number> {
  const hours = new Map(works.map(work => [work, round((work.minutes / 60) * 100)]))
  const together = new Map<PaidWork, PaidWork[]>()
  const timed = new Map<string, PaidWork[]>()
  for (const work of works) if (work.minutes > 0) addUnder(timed, kindOf(work), work)
  for (const work of works.filter(each => hasNoTimeLeft(each) && hectaresOf(each))) {
    const other = timed.get(kindOf(work))?.find(({ from, to }) => from < work.to && to > work.from)
    if (!other) continue
    if (!together.has(other)) together.set(other, [other])
    addUnder(together, other, work)
  }
  for (const [paid, all] of together) {
    const hectares = all.map(hectaresOf)
    const shares = sharesOf(hours.get(paid)!, hectares.every(Boolean) ? hectares : hectares.map(() => 1))
    all.forEach((work, i) => hours.set(work, shares[i]!))
  }
  return hours
}

export const DAY = 86_400_000

/**
 * How many days the works count for that a person has `begun` on each day; these come in their order. Each work counts on the day
 * on which it began, also a night's; one that went on for longer than a day counts for all that it took, but for those on which
 * other work began.
 */
function daysPaidFor(works: readonly PaidWork[], begun: readonly Day[]): ReadonlyMap<Day, number> {
  const taken = new Set(begun)
  const long = new Map<Day, PaidWork[]>()
  for (const work of works) if (+work.to - +work.from > DAY) addUnder(long, dayOf(work.from), work)
  // works side by side go through the same days, which are counted once
  let next: Date | undefined
  const counted = new Map<Day, number>()
  for (const day of begun) {
    const before = taken.size
    for (const { from, to } of long.get(day) ?? []) {
      const last = dayOf(new Date(+countedEnd(from, to) - 1))
      if (!next || from > next) next = from
      for (; dayOf(next) <= last; next = addDays(next, 1)) taken.add(dayOf(next))
    }
    counted.set(day, 1 + taken.size - before)
  }
  return counted
}

/** All lines of one person, the earliest day first. Work that was exported has lines of its own, for each export. */
export function linesOf(
  worker: Worker,
  works: readonly PaidWork[],
  exportOf: (work: PaidWork) => string | undefined = () => undefined,
): MadeLine[] {
  const days = new Map<Day, Map<string, Group>>()
  const hoursOfWork = hoursOf(works)
  const listed = new Set<string>()
  const isNew = (...entry: unknown[]) => {
    const key = entry.join(' ')
    return !listed.has(key) && !!listed.add(key)
  }
  for (const work of works) {
    // what was wholly spent on other work is paid as that, unless there is more to it than time;
    // a work without its times waits for somebody's hours
    const isByTime = worker.multiplication !== 'množství'
    if (isByTime && hasNoTimeLeft(work) && !hectaresOf(work) && !work.price) continue
    const day = dayOf(work.from)
    const sent = exportOf(work)
    const groups = days.get(day) ?? new Map<string, Group>()
    days.set(day, groups)
    const land = work.land.length ? work.land : [{ hectares: 0 }]
    const hectares = land.map(part => part.hectares)
    const hours = sharesOf(hoursOfWork.get(work)!, hectares)
    const prices = sharesOf(round((work.price ?? 0) * 100), hectares)
    land.forEach(({ crop, vnitr, hectares: covered }, i) => {
      const key = [kindOf(work), work.machine ?? '', crop ?? ''].join('|')
      const name = `${sent} ${key}`
      const group = groups.get(name) ?? {
        key,
        work,
        vnitr,
        activities: [],
        works: [],
        isPaid: !!sent,
        hours: 0,
        hectares: 0,
        price: 0,
      }
      groups.set(name, group)
      group.hours += hours[i]!
      group.hectares += covered
      group.price += prices[i]!
      const { from, to, activity_id, activity_type } = work
      if (isNew(name, activity_id, +from)) group.activities.push({ activity_id, activity_type, from, to })
      group.works.push(...work.works.filter(id => isNew(name, id)))
    })
  }
  const inOrder = [...days].sort(([one], [other]) => (one < other ? -1 : 1))
  const paidFor = daysPaidFor(
    works,
    inOrder.map(([day]) => day),
  )
  return inOrder.flatMap(([day, groups]) => linesOn(day, [...groups.values()], paidFor.get(day)!, worker))
}

function linesOn(datpr: Day, groups: readonly Group[], days: number, worker: Worker): MadeLine[] {
  // a day is one day, however many things were done in it; what took no time has no part in it
  const timed = groups.filter(group => group.hours)
  const counted = timed.length ? timed : groups
  const parts = sharesOf(
    100 * days,
    counted.map(group => group.hours),
  )
  return groups.map(group => {
    const { key, activities, works, isPaid, work, vnitr, hours, hectares, price } = group
    const { multiplication } = worker
    // a rate that the farm keeps for a person counts wherever his hours are paid, also one of 0
    const rate = (isByHours(multiplication) ? work.rate : undefined) ?? worker.rate
    const line: PayrollLine = {
      cprac: worker.cprac,
      prof: worker.prof,
      druhm: worker.druhm,
      prace: work.prace,
      typpr: work.typpr,
      vnitr,
      datpr,
      pvedl: work.isSecondary ? '1' : '0',
      // the sheet of the month
      doklad: datpr.slice(0, 7).replace('-', ''),
      sazba: rate,
      dny: (parts[counted.indexOf(group)] ?? 0) / 100,
      hodiny: hours / 100,
      mnoz: round(hectares, 2) || undefined,
      cenapr: price / 100 || undefined,
    }
    return {
      key,
      multiplication,
      activities,
      works,
      isPaid,
      personal_rate: work.rate,
      line: { ...line, mzda: wageOf(line, multiplication) },
    }
  })
}

export const isByHours = (multiplication: Multiplication | undefined) => !multiplication || multiplication === 'hodiny'

/** What the wage is counted from. */
export const amountOf = (line: PayrollLine, multiplication: Multiplication | undefined): number | undefined =>
  isByHours(multiplication) ? line.hodiny : multiplication === 'dny' ? line.dny : line.mnoz

export function wageOf(line: PayrollLine, multiplication: Multiplication | undefined): number | undefined {
  const amount = amountOf(line, multiplication)
  return line.sazba === undefined || amount === undefined ? undefined : round(line.sazba * amount, 2)
}

type Kept = Pick<StoredLine, 'work' | 'corrected' | 'multiplication'> & PayrollLine

export const isSame = (one: unknown, other: unknown): boolean => (one ?? null) === (other ?? null)

/** Whether works have changed what somebody has corrected since, and not to the same. */
export const hasChanged = (line: Kept): boolean =>
  (Object.entries(line.corrected ?? {}) as [Corrected, unknown][]).some(
    ([field, then]) => !isSame(line.work?.[field], then) && !isSame(line.work?.[field], line[field]),
  )

/** What the works make of a line now, with what was corrected in it before. */
export function followed(before: Kept | undefined, { line: work, ...made }: MadeLine) {
  const corrected = before?.corrected
  const corrections = Object.keys(corrected ?? {}).map(field => [field, before?.[field as Corrected]] as const)
  const line: PayrollLine = { ...work, ...(Object.fromEntries(corrections) as Partial<PayrollLine>) }
  const { isPaid: _, ...rest } = made
  return { ...rest, ...line, work, corrected, mzda: wageOf(line, made.multiplication) }
}
