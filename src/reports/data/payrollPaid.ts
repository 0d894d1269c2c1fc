import { round } from '../../core/data/numbers.ts'
import { same } from '../../platform/data.ts'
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

/** A line with what a wage depends on beside its figures. */
type Paid = Pick<MadeLine, 'line' | 'activities' | 'personal_rate'>

/** Long works count for several days; how many other works share these is no matter of a daily wage. */
const longest = ({ activities }: Paid) =>
  Math.max(0, ...activities.map(({ from, to }) => Math.max(1, Math.ceil((+to - +from) / DAY))))

function agree(exported: readonly StoredLine[], made: readonly Paid[]): boolean {
  const paidBy = exported[0]?.multiplication
  const isByDays = paidBy === 'dny'
  const figuresOf = ({ line }: Paid) =>
    [isByDays ? 0 : amountOf(line, paidBy), line.mnoz, line.cenapr].map(figure => figure ?? 0)
  // the rate of a type of wage has no dates: a rise for the new year changes nothing in the last one
  const termsOf = (each: Paid) => (isByDays ? longest(each) : isByHours(paidBy) ? each.personal_rate : undefined)
  const terms = (lines: readonly Paid[]) => [...new Set(lines.map(each => termsOf(each) ?? null))].sort()
  const then = exported.map(line => ({ ...line, line: line.work ?? line }))
  const sum = (lines: readonly Paid[], i: number) => lines.reduce((all, each) => all + figuresOf(each)[i]!, 0)
  // each line is rounded by itself
  const tolerance = 0.005 * (then.length + made.length) + 1e-6
  return same(terms(then), terms(made)) && [0, 1, 2].every(i => Math.abs(sum(then, i) - sum(made, i)) < tolerance)
}

/** New lines share what the exported ones have left of their days: a day counts once, whenever its work was entered. */
function withDaysLeft(unpaid: readonly MadeLine[], made: readonly MadeLine[], exported: readonly StoredLine[]) {
  // a long work that was exported has taken days on which other work began
  let ahead = 0
  return [...new Set(made.map(({ line }) => line.datpr))].sort().flatMap(day => {
    const daysIn = (lines: readonly PayrollLine[]) =>
      sumOf(
        lines.filter(({ datpr }) => datpr === day),
        'dny',
      )
    const left = daysIn(made.map(({ line }) => line)) - daysIn(exported.map(line => line.work ?? line)) - ahead
    ahead = Math.max(0, -left)
    const fresh = unpaid.filter(({ line }) => line.datpr === day)
    const days = sharesOf(
      round(100 * Math.max(0, left)),
      fresh.map(({ line }) => line.dny ?? 0),
    )
    return fresh.map((each, i): MadeLine => {
      const line = { ...each.line, dny: days[i]! / 100 }
      return { ...each, line: { ...line, mzda: wageOf(line, each.multiplication) } }
    })
  })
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
  const unpaid = made.filter(({ isPaid }) => !isPaid)
  const changed: StoredLine[] = []
  for (const kind of new Set(exported.map(({ key }) => kindIn(key)))) {
    const isOfKind = ({ key }: { key: string }) => kindIn(key) === kind
    const then = exported.filter(isOfKind)
    const now = made.filter(line => line.isPaid && isOfKind(line))
    // machines and crops may have been entered since
    if (agree(then, now)) continue
    const isOf = (line: StoredLine) => (each: MadeLine) => each.key === line.key && haveCommonWork(line, each.works)
    changed.push(...then.filter(line => !agree([line], now.filter(isOf(line)))))
    unpaid.push(...now.filter(each => !then.some(line => isOf(line)(each))))
  }
  return { unpaid: withDaysLeft(unpaid, made, exported), changed }
}

/**
 * Answers which of the changed exported lines hold a new one back. They may have paid for its work, or for what has come
 * to it from theirs: that can be any new line of the person, in whatever month.
 */
export const heldBy =
  (changed: readonly StoredLine[]) =>
  (line: StoredLine): StoredLine[] =>
    changed.filter(exported => exported.person_id === line.person_id || haveCommonWork(exported, worksIn(line)))

/**
 * The line that a made one goes on with. What was typed into a line holds for exactly its works, and for as many lines of
 * them as there were.
 */
export function formerOf(
  made: MadeLine,
  unpaid: readonly MadeLine[],
  stored: readonly StoredLine[],
): StoredLine | undefined {
  const works = [...made.works].sort()
  const before = stored.filter(line => same([...worksIn(line)].sort(), works))
  const now = unpaid.filter(each => same([...each.works].sort(), works))
  if (before.length !== now.length) return undefined
  return before.length === 1 ? before[0] : before.find(({ key }) => key === made.key)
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
