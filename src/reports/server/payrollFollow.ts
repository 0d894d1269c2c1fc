import { type User, Users } from '../../accounts/data/users.ts'
import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { addDays, dayOf, endOfDay, localInstant, startOfDay } from '../../core/data/dates.ts'
import { companyIdByUser, currentCaller, owned, ownedWhere, same } from '../../platform/data.ts'
import { transact } from '../../platform/server.ts'
import { PayrollLines, PayrollPaidWorks, type StoredLine } from '../data/payroll.ts'
import { followed, type MadeLine, type PaidWork, type Worker } from '../data/payrollLines.ts'
import { formerOf, haveCommonWork, sinceExport, typedInto, worksIn } from '../data/payrollPaid.ts'
import { type AccountingCodes, accountingCodes } from './payrollCodes.ts'
import { enteredIn, paidWorks, type Period } from './payrollWork.ts'

/** Everybody who is paid by the caller's farm, also those who have left it since. */
export function peopleOf(ids: readonly string[]): ReadonlyMap<string, User> {
  const { userId } = currentCaller()
  const companyId = companyIdByUser(userId)
  const colleagues = companyId ? { companyId } : { _id: userId }
  const people = Users.find({ $and: [{ _id: { $in: [...ids] } }, colleagues] }).fetch()
  return new Map(people.map(person => [person._id, person]))
}

/** His record can't be changed any more. */
export const hasLeftFarm = (person: User | undefined): boolean => !person || !!person.deleted

function workerOf(person: User | undefined, codes: AccountingCodes): Worker {
  const chosen = (adapter: Parameters<AccountingCodes['chosen']>[0]) =>
    codes.chosen(adapter, 'user', person?.profile?.custom_attributes)
  const wage = chosen('ekosoftWagesTypes')
  return {
    ...{ cprac: chosen('ekosoftWorkers')?.internal_id, prof: chosen('ekosoftProfessions')?.internal_id },
    ...{ druhm: wage?.internal_id, multiplication: wage?.multiplication, rate: wage?.rate },
  }
}

/** Whole months, as a changed wage concerns all of its month. */
function monthsOf({ from, to }: Period): Period {
  const first = (date: Date) => startOfDay(`${dayOf(date).slice(0, 7)}-01`)
  return { from: first(from), to: endOfDay(addDays(first(addDays(first(to), 31)), -1)) }
}

export interface Followed {
  lines: StoredLine[]
  /** Exported lines of any month that no longer agree with their work. */
  changed: StoredLine[]
}

export const changedLines = (): StoredLine[] => PayrollLines.find(ownedWhere({ 'exported.hasChanged': true })).fetch()

/** What everybody has worked in the months of a period, and in those of exported lines whose work may have changed. */
export async function worked(asked: Period) {
  const codes = accountingCodes()
  const months = monthsOf(asked)
  const others = changedLines().flatMap(({ datpr }) => (isWithin(datpr, months) ? [] : datpr.slice(0, 7)))
  const periods = [...new Set(others)].map(month => {
    const first = localInstant(`${month}-01`)
    return monthsOf({ from: first, to: first })
  })
  const found = []
  for (const each of [...periods, months]) {
    // the night before them has a part in the hours of the first day, but its own lines are the former month's
    const everybody = await paidWorks({ from: addDays(each.from, -1), to: each.to }, codes)
    for (const [id, works] of everybody)
      everybody.set(
        id,
        works.filter(({ from }) => from >= each.from),
      )
    found.push({ months: each, everybody })
  }
  return { codes, found }
}

export const isWithin = (day: string, { from, to }: Period): boolean => day >= dayOf(from) && day <= dayOf(to)

/**
 * Brings the lines of these months up to what was worked, and answers those of the period that was asked for. What is
 * exported stays, and so does what somebody has typed, unless it is to be made anew.
 */
export function follow(
  { codes, found }: Awaited<ReturnType<typeof worked>>,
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
        for (const line of exported) noteChange(line, since.changed.includes(line))
        const fresh = his.filter(line => !line.exported)
        settle(id, fresh, since.unpaid, day => isAnew(id, day))
      }
    }
    return { lines: linesIn(found.at(-1)!.months), changed: changedLines() }
  })
}

const linesIn = ({ from, to }: Period) =>
  PayrollLines.find(ownedWhere({ datpr: { $gte: dayOf(from), $lte: dayOf(to) }, is_away: null })).fetch()

/** Lines of other months that somebody has corrected, and whose work is now in these. */
function movedHere(stored: readonly StoredLine[], works: readonly PaidWork[]): StoredLine[] {
  const here = new Set(works.flatMap(work => work.works))
  const known = new Set(stored.map(({ _id }) => _id))
  const kept = PayrollPaidWorks.find(ownedWhere({ work_id: { $in: [...here] } })).frozen()
  const elsewhere = new Set(kept.map(({ line_id }) => line_id).filter(id => !known.has(id)))
  // a line is still followed there for what is left of it
  return PayrollLines.find(owned([...elsewhere]))
    .fetch()
    .filter(line => !line.exported && worksIn(line).every(id => here.has(id)))
}

/** An exported line is asked about in every month, so whoever changes its work has its own month followed again. */
function doubt(work: Activity): void {
  const lines = PayrollPaidWorks.find({ work_id: { $in: enteredIn(work) } }).frozen()
  for (const { line_id } of lines) {
    const line = PayrollLines.findOne(line_id)
    if (line) noteChange(line, true)
  }
}
Activities.after.update.push(doubt)
Activities.after.remove.push(doubt)

function noteChange(line: StoredLine, hasChanged: boolean): void {
  if (!line.exported || hasChanged === !!line.exported.hasChanged) return
  line.exported = { at: line.exported.at, hasChanged }
  PayrollLines.update(line._id, { $set: { exported: line.exported } })
}

/** Makes a person's new lines what is still to be paid. */
function settle(
  person_id: string,
  stored: readonly StoredLine[],
  unpaid: readonly MadeLine[],
  isAnew: (day: string) => boolean,
): void {
  const former = new Map(unpaid.map(made => [made, formerOf(made, unpaid, stored)]))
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

/** A line that somebody has exported or corrected is found by its works, wherever they stand later. */
export function remember(line: Pick<StoredLine, '_id' | 'works' | 'activities'>): void {
  forget(line._id)
  for (const work_id of worksIn(line)) PayrollPaidWorks.insert({ work_id, line_id: line._id })
}

export const forget = (line_id: string): void => void PayrollPaidWorks.remove(ownedWhere({ line_id }))
