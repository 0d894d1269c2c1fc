import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { addUnder, same } from '../../platform/data.ts'
import { sharesOf } from './activitiesOnLand.ts'
import type { Corrected, PayrollLine, StoredLine } from './payroll.ts'
import { sumOf } from './payrollColumns.ts'
import {
  amountOf,
  DAY,
  isByHours,
  kindIn,
  kindOf,
  linesOf,
  type MadeLine,
  type PaidWork,
  wageOf,
  type Worker,
} from './payrollLines.ts'

// A wage that went to the accounting is not sent there again, whatever has become of its work since. Work that is in an
// exported line is paid by it; once the two no longer agree, nobody but the farmer can tell what was paid with it.

/** Lines from before works were remembered know their records. */
export const worksIn = ({ works, activities }: Pick<StoredLine, 'works' | 'activities'>): readonly string[] =>
  works ?? activities.flatMap(({ activity_id }) => activity_id ?? [])

export const haveCommonWork = (line: StoredLine, works: readonly string[]): boolean =>
  worksIn(line).some(id => works.includes(id))

/** Long works count for several days; how many other works share these is no matter of a daily wage. */
const longest = (lines: readonly Pick<MadeLine, 'activities'>[]) =>
  Math.max(
    0,
    ...lines.flatMap(({ activities }) => activities.map(({ from, to }) => Math.max(1, Math.ceil((+to - +from) / DAY)))),
  )

/**
 * Whether the same would be paid now as was paid. What somebody had typed holds as long as the works make what they made
 * then, and agrees with them once they make the same.
 */
function holds(exported: readonly StoredLine[], made: readonly MadeLine[]): boolean {
  const paidBy = exported[0]?.multiplication
  const [now, then, paid] = [made.map(({ line }) => line), exported.map(line => line.work ?? line), exported]
  // each line is rounded by itself
  const tolerance = 0.005 * (exported.length + made.length) + 1e-6
  const isPaid = (figure: (line: PayrollLine) => number | undefined) => {
    const sum = (lines: readonly PayrollLine[]) => lines.reduce((all, line) => all + (figure(line) ?? 0), 0)
    return [then, paid].some(lines => Math.abs(sum(lines) - sum(now)) < tolerance)
  }
  const isAmountPaid =
    isPaid(line => amountOf(line, paidBy)) || (paidBy === 'dny' && longest(exported) === longest(made))
  return isAmountPaid && isPaid(line => line.mnoz) && isPaid(line => line.cenapr) && isRatePaid(exported, made)
}

/** The rate of a type of wage has no dates: a rise for the new year changes nothing in the last one. */
function isRatePaid(exported: readonly StoredLine[], made: readonly MadeLine[]): boolean {
  if (!isByHours(exported[0]?.multiplication)) return true
  const different = (rates: readonly (number | undefined)[]) => [...new Set(rates.map(rate => rate ?? null))].sort()
  const own = (lines: readonly { personal_rate?: number | undefined }[]) => different(lines.map(l => l.personal_rate))
  const now = made.map(({ personal_rate, line }) => personal_rate ?? line.sazba)
  return same(own(exported), own(made)) || same(different(exported.map(({ sazba }) => sazba)), different(now))
}

/**
 * New lines share what the exported ones have left of their days: a day counts once, whenever its work was entered. Where
 * there are none, the exported ones are short of what is left.
 */
function withDaysLeft(unpaid: readonly MadeLine[], made: readonly MadeLine[], exported: readonly StoredLine[]) {
  const short = new Set<Day>()
  // a long work that was exported has taken days on which other work began
  let ahead = 0
  const lines = [...new Set(made.map(({ line }) => line.datpr))].sort().flatMap(day => {
    const daysIn = (lines: readonly PayrollLine[]) =>
      sumOf(
        lines.filter(({ datpr }) => datpr === day),
        'dny',
      )
    const left = daysIn(made.map(({ line }) => line)) - daysIn(exported.map(line => line.work ?? line)) - ahead
    ahead = Math.max(0, -left)
    const fresh = unpaid.filter(({ line }) => line.datpr === day)
    if (!fresh.length && round(100 * left) > 0) short.add(day)
    const days = sharesOf(
      round(100 * Math.max(0, left)),
      fresh.map(({ line }) => line.dny ?? 0),
    )
    return fresh.map((each, i): MadeLine => {
      const line = { ...each.line, dny: days[i]! / 100 }
      return { ...each, line: { ...line, mzda: wageOf(line, each.multiplication) } }
    })
  })
  return { lines, short }
}

/** What of a person's works is still to be paid, and which of his exported lines no longer agree with them. */
export function sinceExport(
  exported: readonly StoredLine[],
  worker: Worker,
  works: readonly PaidWork[],
): { unpaid: MadeLine[]; changed: StoredLine[] } {
  const sent = new Map<string, string>()
  for (const line of exported)
    for (const name of worksIn(line).map(id => `${kindIn(line.key)} ${id}`))
      // what was done on two crops may have gone out in two exports
      if (!sent.has(name)) sent.set(name, String(line.exported?.at.getTime()))
  const exportOf = (work: PaidWork) => work.works.flatMap(id => sent.get(`${kindOf(work)} ${id}`) ?? [])[0]
  const made = linesOf(worker, works, exportOf)
  let unpaid = made.filter(({ isPaid }) => !isPaid)
  const changed: StoredLine[] = []
  for (const kind of new Set(exported.map(({ key }) => kindIn(key)))) {
    const isOfKind = ({ key }: { key: string }) => kindIn(key) === kind
    const then = exported.filter(isOfKind)
    const all = made.filter(isOfKind)
    const now = all.filter(({ isPaid }) => isPaid)
    // machines and crops may have been entered since
    if (holds(then, now)) continue
    // the day may have been written down anew, and come to the same
    if (holds(then, all)) {
      unpaid = unpaid.filter(line => !isOfKind(line))
      continue
    }
    const isOf = (line: StoredLine) => (each: MadeLine) => each.key === line.key && haveCommonWork(line, each.works)
    changed.push(...then.filter(line => !holds([line], now.filter(isOf(line)))))
    unpaid.push(...now.filter(each => !then.some(line => isOf(line)(each))))
  }
  const { lines, short } = withDaysLeft(unpaid, made, exported)
  const isShort = (line: StoredLine) => line.multiplication === 'dny' && short.has(line.datpr)
  return { unpaid: lines, changed: exported.filter(line => changed.includes(line) || isShort(line)) }
}

/**
 * Answers which of the changed exported lines hold a new one back. They may have paid for its work, or for what has come
 * to it from theirs: that can be any new line of the person, in whatever month.
 */
export const heldBackBy =
  (changed: readonly StoredLine[]) =>
  (line: StoredLine): StoredLine[] =>
    changed.filter(exported => exported.person_id === line.person_id || haveCommonWork(exported, worksIn(line)))

/**
 * Exported lines in which the whole day of a new one is paid, as its work was entered later. A long work has its line on
 * the first of its days.
 */
export function dayPaidIn(line: StoredLine, lines: readonly StoredLine[]): StoredLine[] {
  const { exported, multiplication, hodiny, dny, person_id, datpr: day } = line
  if (exported || multiplication !== 'dny' || !hodiny || dny) return []
  const lasted = ({ from, to }: { from: Date; to: Date }) => +to - +from > DAY && day <= dayOf(new Date(+to - 1))
  return lines.filter(
    other =>
      other.exported &&
      other.person_id === person_id &&
      (other.datpr === day || (other.datpr < day && other.activities.some(lasted))),
  )
}

const nameOfWorks = (works: readonly string[]): string => [...works].sort().join()

function byWorks<Line>(lines: readonly Line[], worksOf: (line: Line) => readonly string[]): Map<string, Line[]> {
  const found = new Map<string, Line[]>()
  for (const line of lines) {
    const name = nameOfWorks(worksOf(line))
    addUnder(found, name, line)
  }
  return found
}

/**
 * The lines that made ones go on with. What was typed into a line holds for exactly its works, and for as many lines of
 * them as there were.
 */
export function formerOf(
  unpaid: readonly MadeLine[],
  stored: readonly StoredLine[],
): Map<MadeLine, StoredLine | undefined> {
  const [then, now] = [byWorks(stored, worksIn), byWorks(unpaid, made => made.works)]
  return new Map(
    unpaid.map(made => {
      const works = nameOfWorks(made.works)
      const before = then.get(works) ?? []
      if (before.length !== now.get(works)!.length) return [made, undefined]
      return [made, before.length === 1 ? before[0] : before.find(({ key }) => key === made.key)]
    }),
  )
}

/** What somebody had typed into lines whose works stand in others now. */
export const typedInto = (lines: readonly StoredLine[]): Partial<PayrollLine>[] =>
  lines.flatMap(line => {
    const fields = Object.keys(line.corrected ?? {}) as Corrected[]
    return [
      ...(line.replaced ?? []),
      ...(fields.length ? [Object.fromEntries(fields.map(key => [key, line[key]]))] : []),
    ]
  })
