import type { StoredLine } from './payroll.ts'
import { amountOf, type MadeLine, withoutCrop } from './payrollLines.ts'

// A wage that went to the accounting is not sent there again, whatever has become of its work since: it may have moved
// to another day, kind, machine, crop or person, or into another record.

/** Lines from before works were remembered know their records. */
export const worksIn = ({ works, activities }: Pick<StoredLine, 'works' | 'activities'>): readonly string[] =>
  works ?? activities.flatMap(({ activity_id }) => activity_id ?? [])

const sum = (amounts: readonly (number | undefined)[]) => amounts.reduce<number>((all, each) => all + (each ?? 0), 0)

/**
 * What has become of a person's works of one kind and day, some of whose lines are exported:
 * - "same": they come to what was exported; other crops have lines of their own
 * - "paid": all is in the exported lines, only the crops are others
 * - "kept": all is in the lines that there are, only the crops are others
 * - "changed": there is more or less to pay
 */
export function sinceExport(
  lines: readonly StoredLine[],
  made: readonly MadeLine[],
): 'same' | 'paid' | 'kept' | 'changed' {
  const exported = lines.filter(line => line.exported)
  if (exported.every(line => isAsExported(line, made))) return 'same'
  const [{ multiplication } = {}] = exported
  const now = made.map(({ line }) => amountOf(line, multiplication))
  const come = (amounts: readonly (number | undefined)[], within: readonly StoredLine[]) => {
    const known = new Set(within.flatMap(worksIn))
    // each line is rounded by itself
    const tolerance = 0.005 * (amounts.length + now.length) + 1e-6
    return made.every(({ works }) => works.every(id => known.has(id))) && Math.abs(sum(amounts) - sum(now)) < tolerance
  }
  if (!made.length) return 'changed'
  const paid = exported.map(line => line.exported!.amount)
  if (come(paid, exported)) return 'paid'
  const waiting = lines.filter(line => !line.exported)
  return come([...paid, ...waiting.map(({ work }) => work && amountOf(work, multiplication))], lines)
    ? 'kept'
    : 'changed'
}

export function isAsExported(line: StoredLine, made: readonly MadeLine[]): boolean {
  const now = made.find(({ key }) => key === line.key)
  const known = worksIn(line)
  return (
    !!now &&
    (amountOf(now.line, line.multiplication) ?? 0) === (line.exported?.amount ?? 0) &&
    now.works.every(id => known.includes(id))
  )
}

const overlap = (one: StoredLine, other: StoredLine) =>
  one.activities.some(each => other.activities.some(({ from, to }) => each.from < to && from < each.to))

/** Answers in which exported line, if any, the work of a new one may be paid already. */
export function paidAmong(exported: readonly StoredLine[]): (line: StoredLine) => StoredLine | undefined {
  const byWork = new Map<string, StoredLine[]>()
  const changed = new Map<string, StoredLine[]>()
  const add = (to: Map<string, StoredLine[]>, key: string, line: StoredLine) => {
    const lines = to.get(key)
    if (lines) lines.push(line)
    else to.set(key, [line])
  }
  for (const line of exported) {
    for (const id of worksIn(line)) add(byWork, id, line)
    if (line.exported?.hasChanged) add(changed, line.person_id, line)
  }
  return line => {
    const kind = withoutCrop(line.key)
    // several people are paid for one work, and several crops have their lines of it, all on one day and of one kind
    const isSameWork = ({ exported: then, key }: StoredLine) => !!then?.hasChanged || withoutCrop(key) !== kind
    return (
      worksIn(line)
        .flatMap(id => byWork.get(id) ?? [])
        .find(isSameWork) ??
      // what an exported line has lost, or gained, may have come from here
      changed.get(line.person_id)?.find(other => other.datpr === line.datpr || overlap(other, line))
    )
  }
}
