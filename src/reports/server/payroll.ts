import { getUserName } from '../../accounts/data/userNames.ts'
import { type User, Users } from '../../accounts/data/users.ts'
import { getActivityTypeLabel } from '../../activities/data/typeLooks.ts'
import { UserActivities } from '../../activities/data/userActivities.ts'
import { inCzech } from '../../core/data/czech.ts'
import { dayOf, daysBetween, endOfDay, startOfDay } from '../../core/data/dates.ts'
import {
  companyIdByUser,
  currentCaller,
  Failure,
  owned,
  ownedWhere,
  same,
  t,
  unchangedSince,
} from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import {
  EkosoftApi,
  EkosoftExportApi,
  type EkosoftExportRow,
  isCorrectable,
  PayrollLines,
  type StoredLine,
} from '../data/payroll.ts'
import { checkErrors } from '../data/payrollColumns.ts'
import { amountOf, followed, hasChanged, linesOf, type MadeLine, wageOf, type Worker } from '../data/payrollLines.ts'
import { type AccountingCodes, accountingCodes } from './payrollCodes.ts'
import { paidWorks, type Period } from './payrollWork.ts'

/** Payroll is done by months; a mistyped year would make lines of everything that the farm ever did. */
const LONGEST = 366

function wholeDays(from: Date, to: Date): Period {
  if (daysBetween(from, to) > LONGEST) throw new Failure(400, 'reports.payroll.tooLong')
  return { from: startOfDay(from), to: endOfDay(to) }
}

/** Everybody who is paid by the caller's farm, also those who have left it since. */
function peopleOf(ids: readonly string[]): ReadonlyMap<string, User> {
  const { userId } = currentCaller()
  const companyId = companyIdByUser(userId)
  const colleagues = companyId ? { companyId } : { _id: userId }
  const people = Users.find({ $and: [{ _id: { $in: [...ids] } }, colleagues] }).fetch()
  return new Map(people.map(person => [person._id, person]))
}

function workerOf(person: User | undefined, codes: AccountingCodes): Worker {
  const chosen = (adapter: Parameters<AccountingCodes['chosen']>[0]) =>
    codes.chosen(adapter, 'user', person?.profile?.custom_attributes)
  const wage = chosen('ekosoftWagesTypes')
  return {
    ...{ cprac: chosen('ekosoftWorkers')?.internal_id, prof: chosen('ekosoftProfessions')?.internal_id },
    ...{ druhm: wage?.internal_id, multiplication: wage?.multiplication, rate: wage?.rate },
  }
}

interface Made extends MadeLine {
  person_id: string
}

async function madeIn(period: Period, personId: string | undefined, codes: AccountingCodes): Promise<Made[]> {
  const works = await paidWorks(period, personId, codes)
  const people = peopleOf([...works.keys()])
  return [...works].flatMap(([person_id, his]) =>
    linesOf(workerOf(people.get(person_id), codes), his).map(line => ({ ...line, person_id })),
  )
}

const keyOf = ({ person_id, key }: Pick<StoredLine, 'person_id' | 'key'>) => `${person_id}|${key}`

/** Brings the stored lines up to what was worked; `isAnew` takes back what was corrected, or exported and not so any more. */
function follow(period: Period, people: readonly string[], made: readonly Made[], isAnew = false): StoredLine[] {
  const within = { datpr: { $gte: dayOf(period.from), $lte: dayOf(period.to) } }
  const asked = () => ownedWhere({ ...within, ...(people.length && { person_id: { $in: [...people] } }) })
  return transact(() => {
    const fresh = new Map(made.map(line => [keyOf(line), line]))
    for (const stored of PayrollLines.find(asked()).fetch()) {
      const line = fresh.get(keyOf(stored))
      fresh.delete(keyOf(stored))
      const current = { ...stored, work: line?.line }
      const isLetGo = isAnew && (!stored.exported || hasChanged(current))
      const before = isLetGo ? { ...stored, corrected: undefined, exported: undefined } : stored
      if (!line && !before.corrected && !before.exported) {
        PayrollLines.remove(stored._id)
        continue
      }
      const now = { ...before, ...followed(before, line) }
      const { _id, ...change } = now
      if (!same(now, stored)) PayrollLines.update(_id, { $set: change })
    }
    for (const { line, ...rest } of fresh.values()) PayrollLines.insert({ ...rest, ...line, work: line })
    return PayrollLines.find(asked()).fetch()
  })
}

/** What is missing in the farm's lists, of whom or of what, and where it is filled in. */
function missingIn(line: StoredLine, name: string, codes: AccountingCodes): string[] {
  const type = line.activities[0]?.activity_type ?? ''
  const own = UserActivities.findOne(ownedWhere({ type_id: type }))
  const work = own?.name ?? getActivityTypeLabel(type)
  const numbers = codes.works.get(type) ?? []
  return [
    ...(line.cprac
      ? []
      : [
          codes.isAsked('ekosoftWorkers', 'user')
            ? t('reports.payroll.noWorker', { name })
            : t('reports.payroll.noWorkers'),
        ]),
    ...(line.druhm
      ? []
      : [
          codes.isAsked('ekosoftWagesTypes', 'user')
            ? t('reports.payroll.noWage', { name })
            : t('reports.payroll.noWages'),
        ]),
    ...(line.prace
      ? []
      : [
          numbers.length
            ? t('reports.payroll.severalWorks', { work, numbers: numbers.join(', ') })
            : t('reports.payroll.noWork', { work }),
        ]),
    ...(!line.exported && hasChanged(line) ? [t('reports.payroll.changedSinceCorrection')] : []),
  ]
}

const dayOfPerson = ({ person_id, datpr }: StoredLine) => `${person_id} ${datpr}`

/** All lines of the people's days: what is new on a day that was exported otherwise may have been paid already. */

function rowsOf(lines: readonly StoredLine[], codes: AccountingCodes): EkosoftExportRow[] {
  const people = peopleOf([...new Set(lines.map(line => line.person_id))])
  const isOutdated = (line: StoredLine) => !!line.exported && hasChanged(line)
  const outdated = new Set(lines.filter(isOutdated).map(dayOfPerson))
  const isDoubtful = (line: StoredLine) => (line.exported ? isOutdated(line) : outdated.has(dayOfPerson(line)))
  return lines
    .map((line): EkosoftExportRow => {
      const person_name = getUserName(people.get(line.person_id)) || t('reports.payroll.stranger')
      const { user_id: _, company_id: _c, created: _d, key: _k, work: _w, corrected: _r, exported, ...row } = line
      const errors = [
        ...missingIn(line, person_name, codes),
        ...(isDoubtful(line) ? [t('reports.payroll.changedSinceExport')] : []),
      ]
      return { ...row, exported: !!exported, person_name, errors }
    })
    .sort((one, other) => inOrder(one, other) || (one._id < other._id ? -1 : 1))
}

const inOrder = (one: EkosoftExportRow, other: EkosoftExportRow) =>
  one.datpr === other.datpr ? inCzech(one.person_name, other.person_name) : one.datpr < other.datpr ? -1 : 1

answer(EkosoftExportApi.export, async ({ dateFrom, dateTo, driver }) => {
  const period = wholeDays(dateFrom, dateTo)
  const codes = accountingCodes()
  const made = await madeIn(period, driver, codes)
  return rowsOf(follow(period, driver ? [driver] : [], made), codes)
})

answer(EkosoftApi.recount, async ({ from, to, users }) => {
  const period = wholeDays(from, to)
  const made = await madeIn(period, users.length === 1 ? users[0] : undefined, accountingCodes())
  const asked = users.length ? made.filter(line => users.includes(line.person_id)) : made
  follow(period, users, asked, true)
})

function lineOf(id: string): StoredLine {
  const line = PayrollLines.findOne(owned(id))
  if (!line) throw new Failure(404, 'reports.payroll.gone')
  return line
}

answer(EkosoftExportApi.markActivityAsExported, ({ activity_id, before }) =>
  transact(() => {
    const line = lineOf(activity_id)
    const { person_id, datpr } = line
    const ofDay = PayrollLines.find(ownedWhere({ person_id, datpr })).fetch()
    for (const row of rowsOf(ofDay, accountingCodes()).filter(({ _id }) => _id === line._id)) {
      // what stands in the file is what stands here, and no colleague has just taken it too
      unchangedSince(row, before)
      const [fault] = checkErrors(row)
      if (fault) throw new Failure(409, fault)
    }
    const amount = amountOf(line.work ?? line, line.multiplication)
    PayrollLines.update(line._id, { $set: { exported: { at: new Date(), amount } } })
  }),
)

const isSame = (one: unknown, other: unknown) => (one ?? null) === (other ?? null)

answer(EkosoftApi.save, ({ _id, before, ...values }) =>
  transact(() => {
    const line = lineOf(_id)
    unchangedSince(line, before, values)
    const given = Object.keys(before ?? values).filter(isCorrectable)
    const changed = given.filter(field => !isSame(values[field], line[field]))
    const { work, corrected = {}, exported } = line
    // whoever enters the same once more has seen what has become of the work
    const seen = given.filter(field => changed.includes(field) || field in corrected)
    const now = { ...line, ...Object.fromEntries(seen.map(field => [field, values[field]])) }
    PayrollLines.update(_id, {
      $set: {
        ...now,
        mzda: wageOf(now, line.multiplication),
        corrected: { ...corrected, ...Object.fromEntries(seen.map(field => [field, work?.[field] ?? null])) },
        // the accounting has other figures than these now
        exported: changed.length ? undefined : exported,
      },
    })
  }),
)
