/*
 * Answers the payroll calls: lists a period's lines, marks them exported or takes them back, saves
 * corrections and makes lines anew. Where lines must first agree with the work, workOfPeriod reads
 * asynchronously and follow then writes, so nothing is awaited between comparing and storing. An
 * exported line is closed to corrections until it is taken back. Refusals are thrown as Failure;
 * for batches unlessRefused catches each one and outcomeOf decides whether the whole call fails.
 */
import { Activities, ActivityFilters } from '../../activities/data/activities.ts'
import { all, genFilterQuery } from '../../activities/data/filterQuery.ts'
import { daysBetween, endOfDay, localInstant, startOfDay } from '../../core/data/dates.ts'
import { Failure, owned, ownedWhere, unchangedSince } from '../../platform/data.ts'
import { answer, inPortions, transact, turn } from '../../platform/server.ts'
import {
  type Corrected,
  EkosoftApi,
  EkosoftExportApi,
  type ExportedLine,
  isCorrectable,
  ofPerson,
  PayrollLines,
  type SeenLine,
  type StoredLine,
} from '../data/payroll.ts'
import { checkErrors } from '../data/payrollColumns.ts'
import { isSame, wageOf } from '../data/payrollLines.ts'
import { periodOf } from '../data/periods.ts'
import { doubt } from './payrollDoubts.ts'
import { changedLines, follow, hasLeftFarm, isWithin, peopleOf, remember, workOfPeriod } from './payrollFollow.ts'
import { rowsOf, unsettledOf, versionOf } from './payrollRows.ts'
import type { Period } from './payrollWork.ts'

/** Payroll is done by months; a mistyped year would make lines of everything that the farm ever did. */
const LONGEST = 366

function wholeDays(from: Date, to: Date): Period {
  const days = periodOf({ from, to })
  const period = { from: startOfDay(days.from), to: endOfDay(days.to) }
  if (daysBetween(period.from, period.to) > LONGEST) throw new Failure(400, 'reports.payroll.tooLong')
  return period
}

// Whole months are followed, since a wage depends on its month, but only the asked days are
// answered: for 10 to 20 March all of March is brought up to date and a row of 5 March is dropped
// by the filter.
answer(EkosoftExportApi.export, async ({ dateFrom, dateTo, driver }) => {
  const period = wholeDays(dateFrom, dateTo)
  const followed = follow(await workOfPeriod(period))
  await turn()
  const rows = rowsOf(followed)
  return rows.filter(({ datpr, person_id }) => isWithin(datpr, period) && (!driver || person_id === driver))
})

// Reads the marks that the last follow has left and follows nothing itself.
answer(EkosoftExportApi.unsettled, () => unsettledOf(changedLines()))

answer(EkosoftExportApi.unconfirmed, ({ from, to }) => {
  const proposed = genFilterQuery({ activityConfirmed: ActivityFilters.NOT_CONFIRMED, ...wholeDays(from, to) })
  return Activities.find(all(ownedWhere(), proposed)).count()
})

// Inside these days typed values are given up for the chosen people, or for everybody when no
// users are named. The rest of the months is followed too but keeps its corrections, and exported
// lines stay as they are.
answer(EkosoftApi.recount, async ({ from, to, users }) => {
  const period = wholeDays(from, to)
  follow(
    await workOfPeriod(period),
    (person, day) => isWithin(day, period) && (!users.length || users.includes(person)),
  )
})

const gone = () => new Failure(404, 'reports.payroll.gone')

/**
 * Fits synchronous work only: a promise would count as done before it could fail. Errors other
 * than Failure go on to the caller.
 */
function unlessRefused<Done>(act: () => Done): { done: Done } | Failure {
  try {
    return { done: act() }
  } catch (failure) {
    if (!(failure instanceof Failure)) throw failure
    return failure
  }
}

/** A colleague's lines are no reason to leave the others: it fails only where nothing could be done. */
function outcomeOf<Done>(lines: readonly ({ done: Done } | Failure)[]) {
  // With three lines and one refusal the answer holds two done, a count of 1 and that reason. With
  // three refusals the first is thrown. An empty list is no failure.
  const done = lines.flatMap(line => (line instanceof Failure ? [] : [line.done]))
  const refused = lines.filter(line => line instanceof Failure)
  const [failure] = refused
  if (failure && !done.length) throw failure
  return { done, refused: refused.length, reason: failure?.reason }
}

/**
 * Without a version from the caller nothing is compared.
 */
function refuseOther(version: string, seen: string | undefined): void {
  if (seen !== undefined && seen !== version) throw new Failure(409, 'reports.payroll.changedMeanwhile')
}

/**
 * Marks what may go to the accounting as it was seen, and answers that. Works may have changed since, and a colleague may
 * have just taken the same lines.
 */
async function markExported(seen: readonly SeenLine[]) {
  // Days are year-first text, so plain sorting puts them in order of time. If none of the lines is
  // found there is no period to follow, and every line is refused as gone.
  const days = PayrollLines.find(owned(seen.map(line => line.activity_id)))
    .map(({ datpr }) => datpr)
    .sort()
  const [first, last] = [days[0], days.at(-1)]
  const works = first && last && (await workOfPeriod({ from: localInstant(first), to: localInstant(last) }))
  // Following and marking share one transaction, so versions are compared with rows that have just
  // been brought up to date.
  return transact(() => {
    const rows = new Map(works ? rowsOf(follow(works)).map(row => [row._id, row]) : [])
    function take({ activity_id, version }: SeenLine) {
      const row = rows.get(activity_id)
      if (!row) throw gone()
      refuseOther(row.version, version)
      const [fault] = checkErrors(row)
      if (fault) throw new Failure(409, fault)
      // A line sent twice is exported once; its second mention finds no row and counts as refused.
      rows.delete(activity_id)
      return row
    }
    const { done: exported, ...others } = outcomeOf(seen.map(line => unlessRefused(() => take(line))))
    const at = new Date()
    // who takes all lines once more changes nothing in them
    const fresh = exported.flatMap(row => (row.exported ? [] : row._id))
    PayrollLines.update({ _id: { $in: fresh } }, { $set: { exported: { at } } }, { multi: true })
    return { exported, ...others }
  })
}

answer(EkosoftExportApi.markActivitiesAsExported, markExported)
// With a single line a refusal leaves nothing done, so outcomeOf throws it and the caller gets the
// error.
answer(EkosoftExportApi.markActivityAsExported, async line => void (await markExported([line])))

function lineOf(id: string): StoredLine {
  const line = PayrollLines.findOne(owned(id))
  if (!line) throw gone()
  return line
}

/** What somebody has typed; of all that was typed before he has seen what has become of the work since. */
function correct(line: StoredLine, typed: Partial<StoredLine>): void {
  const now = { ...line, ...typed }
  const fields = Object.keys({ ...line.corrected, ...typed }) as Corrected[]
  if (!fields.length) return
  // Keeps what the work says beside each typed value: where it says 7 and 8 is typed, the line
  // holds 8 and this holds 7. Fields corrected earlier are renewed as well, even when nothing new
  // is typed.
  const corrected = Object.fromEntries(fields.map(field => [field, line.work?.[field] ?? null]))
  PayrollLines.update(line._id, { $set: { ...now, mzda: wageOf(now, line.multiplication), corrected } })
  remember(line)
}

answer(EkosoftApi.save, ({ _id, before, ...values }) =>
  transact(() => {
    const line = lineOf(_id)
    // the accounting has these figures
    if (line.exported) throw new Failure(409, 'reports.payroll.locked')
    unchangedSince(line, before, values)
    // A person whom peopleOf doesn't find counts as having left.
    const hasLeft = hasLeftFarm(peopleOf([line.person_id]).get(line.person_id))
    // The fields are taken from the earlier values if these were sent, so one that was emptied and
    // is missing from the new values still counts.
    const given = Object.keys(before ?? values).filter(key => isCorrectable(key, hasLeft))
    const typed = given.filter(field => !isSame(values[field], line[field]))
    // The line in memory keeps its old values after this write, and the loop below needs them to
    // find the person's other lines with the same number.
    correct(line, Object.fromEntries(typed.map(field => [field, values[field]])))
    // his numbers are the same in all his work
    for (const field of ofPerson.filter(each => typed.includes(each)))
      for (const other of PayrollLines.find(ownedWhere({ person_id: line.person_id, exported: null })).fetch())
        if (isSame(other[field], line[field])) correct(other, { [field]: values[field] })
    PayrollLines.update(_id, { $unset: { replaced: true } })
  }),
)

function takeBack({ _id, version }: ExportedLine): void {
  const line = lineOf(_id)
  if (!line.exported) throw new Failure(409, 'reports.payroll.notExported')
  refuseOther(versionOf(line), version)
  PayrollLines.update(_id, { $unset: { exported: true } })
  // others may have agreed with their works only together with this one
  const day = localInstant(line.datpr)
  // One day is enough to mark its whole month, whose exported lines are compared again when any
  // period is next followed.
  doubt(line, day, day)
}

answer(EkosoftApi.takeBack, async lines => {
  // Gathered over all portions, so the call fails only if every line in all of them was refused.
  // Each portion has its own transaction.
  const outcomes: ReturnType<typeof unlessRefused<void>>[] = []
  for await (const portion of inPortions(lines))
    transact(() => {
      for (const line of portion) outcomes.push(unlessRefused(() => takeBack(line)))
    })
  const { done, ...others } = outcomeOf(outcomes)
  return { takenBack: done.length, ...others }
})
