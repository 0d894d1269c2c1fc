import { type User, Users } from '../../accounts/data/users.ts'
import { dayOf } from '../../core/data/dates.ts'
import {
  addUnder,
  companyIdByUser,
  currentCaller,
  owned,
  ownedWhere,
  same,
  type Selector,
} from '../../platform/data.ts'
import { transact, whenFree } from '../../platform/server.ts'
import { PayrollDoubts, PayrollLines, PayrollTypedWorks, type StoredLine } from '../data/payroll.ts'
import { followed, type MadeLine, type PaidWork, type Worker } from '../data/payrollLines.ts'
import { formerOf, haveCommonWork, sinceExport, typedInto, worksIn } from '../data/payrollPaid.ts'
import { type AccountingCodes, accountingCodes } from './payrollCodes.ts'
import { doubted, monthsOf } from './payrollDoubts.ts'
import { paidWorks, type Period } from './payrollWork.ts'

function colleagues(): Selector {
  const { userId } = currentCaller()
  const companyId = companyIdByUser(userId)
  return companyId ? { companyId } : { _id: userId }
}

/** Everybody who is paid by the caller's farm, also those who have left it since. */
export function peopleOf(ids: readonly string[]): ReadonlyMap<string, User> {
  const people = Users.find({ $and: [{ _id: { $in: [...ids] } }, colleagues()] }).fetch()
  return new Map(people.map(person => [person._id, person]))
}

/** Who works on the farm, by the numbers that they have in its accounting. */
export function peopleByNumber(codes: AccountingCodes): ReadonlyMap<string, User[]> {
  const people = new Map<string, User[]>()
  for (const person of Users.find({ $and: [{ deleted: null }, colleagues()] }).fetch()) {
    const { cprac } = workerOf(person, codes)
    if (cprac) addUnder(people, cprac, person)
  }
  return people
}

/** His record can't be changed any more. */
export const hasLeftFarm = (person: User | undefined): boolean => !person || !!person.deleted

function workerOf(person: User | undefined, codes: AccountingCodes): Worker {
  const chosen = (adapter: Parameters<AccountingCodes['chosen']>[0]) =>
    codes.chosen(adapter, 'user', person?.profile?.custom_attributes)
  const wage = chosen('ekosoftWagesTypes')
  return {
    cprac: chosen('ekosoftWorkers')?.internal_id,
    prof: chosen('ekosoftProfessions')?.internal_id,
    druhm: wage?.internal_id,
    multiplication: wage?.multiplication,
    rate: wage?.rate,
  }
}

export interface Followed {
  lines: StoredLine[]
  /** Exported lines of any month that no longer agree with their work. */
  changed: StoredLine[]
}

export const changedLines = (): StoredLine[] => PayrollLines.find(ownedWhere({ 'exported.hasChanged': true })).fetch()

/** What everybody has worked in the months of a period, and in others whose exported lines may no longer hold. */
export async function workOfPeriod(asked: Period) {
  const codes = accountingCodes()
  const months = monthsOf(asked)
  const { doubts, months: others } = doubted()
  const found = []
  for (const each of [...others.filter(({ from }) => from < months.from || from > months.to), months])
    found.push({ months: each, everybody: await paidWorks(each, codes) })
  await whenFree()
  return { codes, doubts, found }
}

export const isWithin = (day: string, { from, to }: Period): boolean => day >= dayOf(from) && day <= dayOf(to)

/**
 * Brings the lines of these months up to what was worked, and answers those of the period that was asked for. What is
 * exported stays, and so does what somebody has typed, unless it is to be made anew.
 */
export function follow(
  { codes, doubts, found }: Awaited<ReturnType<typeof workOfPeriod>>,
  isAnew: (personId: string, day: string) => boolean = () => false,
): Followed {
  return transact(() => {
    for (const { months, everybody } of found) {
      const people = peopleOf([...everybody.keys()])
      const stored = linesIn(months)
      const moved = movedHere(stored, [...everybody.values()].flat())
      for (const id of new Set([...stored.map(line => line.person_id), ...everybody.keys()])) {
        const his = [...stored, ...moved].filter(line => line.person_id === id)
        const exported = his.filter(line => line.exported)
        const since = sinceExport(exported, workerOf(people.get(id), codes), everybody.get(id) ?? [])
        for (const line of exported) {
          const hasChanged = since.changed.includes(line)
          if (hasChanged !== !!line.exported?.hasChanged)
            PayrollLines.update(line._id, { $set: { 'exported.hasChanged': hasChanged } })
        }
        const fresh = his.filter(line => !line.exported)
        settle(id, fresh, since.unpaid, day => isAnew(id, day))
      }
    }
    PayrollDoubts.remove(owned(doubts))
    return { lines: linesIn(found.at(-1)!.months), changed: changedLines() }
  })
}

const linesIn = ({ from, to }: Period) =>
  PayrollLines.find(ownedWhere({ datpr: { $gte: dayOf(from), $lte: dayOf(to) }, is_away: null })).fetch()

/** Lines of other months that somebody has corrected, and whose work is now in these. */
function movedHere(stored: readonly StoredLine[], works: readonly PaidWork[]): StoredLine[] {
  const here = new Set(works.flatMap(work => work.works))
  const known = new Set(stored.map(({ _id }) => _id))
  const kept = PayrollTypedWorks.find(ownedWhere({ work_id: { $in: [...here] } })).frozen()
  const elsewhere = new Set(kept.map(({ line_id }) => line_id).filter(id => !known.has(id)))
  // a line is still followed there for what is left of it
  return PayrollLines.find(owned([...elsewhere]))
    .fetch()
    .filter(line => !line.exported && worksIn(line).every(id => here.has(id)))
}

/** Makes a person's new lines what is still to be paid. */
function settle(
  person_id: string,
  stored: readonly StoredLine[],
  unpaid: readonly MadeLine[],
  isAnew: (day: string) => boolean,
): void {
  const former = formerOf(unpaid, stored)
  const kept = new Set(former.values())
  const left = stored.filter(line => !kept.has(line))
  for (const [made, line] of former) {
    const isNew = isAnew(made.line.datpr)
    const typed = line ? line.replaced : typedInto(left.filter(each => haveCommonWork(each, made.works)))
    const replaced = !isNew && typed?.length ? typed : undefined
    const now = { person_id, ...followed(isNew ? undefined : line, made), replaced, is_away: undefined }
    if (!line) {
      const _id = PayrollLines.insert(now)
      if (replaced) remember({ _id, ...now })
    } else if (!same({ ...line, ...now }, line)) PayrollLines.update(line._id, { $set: now })
  }
  for (const line of left) {
    const isPassedOn = unpaid.some(made => haveCommonWork(line, made.works))
    if (line.is_away && !isPassedOn) continue
    if (typedInto([line]).length && !isPassedOn) PayrollLines.update(line._id, { $set: { is_away: true } })
    else {
      PayrollLines.remove(line._id)
      forget(line._id)
    }
  }
}

/** A line that somebody has corrected is found by its works, wherever they stand later. */
export function remember(line: Pick<StoredLine, '_id' | 'works' | 'activities'>): void {
  forget(line._id)
  for (const work_id of worksIn(line)) PayrollTypedWorks.insert({ work_id, line_id: line._id })
}

const forget = (line_id: string): void => void PayrollTypedWorks.remove(ownedWhere({ line_id }))
