import { getUserName } from '../../accounts/data/userNames.ts'
import { type User, Users } from '../../accounts/data/users.ts'
import { getActivityTypeLabel } from '../../activities/data/typeLooks.ts'
import { UserActivities } from '../../activities/data/userActivities.ts'
import { inCzech } from '../../core/data/czech.ts'
import { addDays, dayOf, daysBetween, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { formatDateShort } from '../../core/data/formatting.ts'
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
  PayrollPaidWorks,
  type StoredLine,
} from '../data/payroll.ts'
import { checkErrors } from '../data/payrollColumns.ts'
import {
  amountOf,
  followed,
  hasChanged,
  linesOf,
  type MadeLine,
  wageOf,
  withoutCrop,
  type Worker,
} from '../data/payrollLines.ts'
import { isAsExported, paidAmong, sinceExport, worksIn } from '../data/payrollPaid.ts'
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

function grouped<T>(all: readonly T[], by: (one: T) => string): ReadonlyMap<string, readonly T[]> {
  const groups = new Map<string, T[]>()
  for (const one of all) {
    const group = groups.get(by(one))
    if (group) group.push(one)
    else groups.set(by(one), [one])
  }
  return groups
}

/** Brings the stored lines up to what was worked; `isAnew` takes back what was corrected. What is exported stays. */
function follow(period: Period, people: readonly string[], made: readonly Made[], isAnew = false): StoredLine[] {
  const within = { datpr: { $gte: dayOf(period.from), $lte: dayOf(period.to) } }
  const asked = () => ownedWhere({ ...within, ...(people.length && { person_id: { $in: [...people] } }) })
  const kindOf = (line: Pick<StoredLine, 'person_id' | 'key'>) => withoutCrop(keyOf(line))
  return transact(() => {
    const madeOf = grouped(made, kindOf)
    const storedOf = grouped(PayrollLines.find(asked()).fetch(), kindOf)
    for (const kind of new Set([...storedOf.keys(), ...madeOf.keys()]))
      followKind(storedOf.get(kind) ?? [], madeOf.get(kind) ?? [], isAnew)
    return PayrollLines.find(asked()).fetch()
  })
}

/** The lines of one person, day and kind of work. */
function followKind(lines: readonly StoredLine[], made: readonly Made[], isAnew: boolean): void {
  const since = sinceExport(lines, made)
  const fresh = new Map(made.map(line => [line.key, line]))
  for (const stored of lines) {
    const line = fresh.get(stored.key)
    fresh.delete(stored.key)
    if (stored.exported) {
      const hasChanged = since === 'changed' && !isAsExported(stored, made)
      if (hasChanged !== !!stored.exported.hasChanged)
        PayrollLines.update(stored._id, { $set: { exported: { ...stored.exported, hasChanged } } })
      continue
    }
    if (since === 'kept') continue
    const before = isAnew ? { ...stored, corrected: undefined } : stored
    if (since === 'paid' || (!line && !before.corrected)) {
      PayrollLines.remove(stored._id)
      continue
    }
    const now = { ...before, ...followed(before, line) }
    const { _id, ...change } = now
    if (!same(now, stored)) PayrollLines.update(_id, { $set: change })
  }
  if (since === 'paid' || since === 'kept') return
  for (const { line, ...rest } of fresh.values()) PayrollLines.insert({ ...rest, ...line, work: line })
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
    ...(isWithoutTime(line) ? [t('reports.payroll.noTime')] : []),
    ...(!line.exported && hasChanged(line) ? [t('reports.payroll.changedSinceCorrection')] : []),
  ]
}

/** All its time counts as other work, but there are hectares or money in it. */
const isWithoutTime = (line: StoredLine) =>
  line.multiplication !== 'množství' &&
  !line.hodiny &&
  line.work?.hodiny === 0 &&
  line.activities.some(({ from, to }) => from < to)

/** Exported lines that may have paid for what is new in these: those with the same works, and those of the days around. */
function exportedBeside(lines: readonly StoredLine[]): StoredLine[] {
  const fresh = lines.filter(line => !line.exported)
  const days = fresh.map(({ datpr }) => datpr).sort()
  const [first, last] = [days[0], days.at(-1)]
  if (!first || !last) return []
  const paid = PayrollPaidWorks.find(ownedWhere({ work_id: { $in: [...new Set(fresh.flatMap(worksIn))] } })).frozen()
  const around = { $gte: dayOf(addDays(startOfDay(first), -1)), $lte: dayOf(addDays(startOfDay(last), 1)) }
  const found = [
    ...PayrollLines.find(owned([...new Set(paid.map(({ line_id }) => line_id))])).fetch(),
    ...PayrollLines.find(ownedWhere({ datpr: around })).fetch(),
  ].filter(line => line.exported)
  return [...new Map(found.map(line => [line._id, line])).values()]
}

function rowsOf(lines: readonly StoredLine[], codes: AccountingCodes): EkosoftExportRow[] {
  const people = peopleOf([...new Set(lines.map(line => line.person_id))])
  const paidIn = paidAmong(exportedBeside(lines))
  function doubtOf(line: StoredLine): string[] {
    if (line.exported) return line.exported.hasChanged ? [t('reports.payroll.changedSinceExport')] : []
    const paid = paidIn(line)
    return paid ? [t('reports.payroll.maybePaid', { date: formatDateShort(paid.datpr) })] : []
  }
  return lines
    .map((line): EkosoftExportRow => {
      const person_name = getUserName(people.get(line.person_id)) || t('reports.payroll.stranger')
      const { user_id: _, company_id: _c, created: _d, key: _k, work: _w, works: _i, corrected: _r, ...shown } = line
      const { exported, ...row } = shown
      const errors = [...missingIn(line, person_name, codes), ...doubtOf(line)]
      return { ...row, exported: !!exported, person_name, errors }
    })
    .sort((one, other) => inOrder(one, other) || (one._id < other._id ? -1 : 1))
}

const inOrder = (one: EkosoftExportRow, other: EkosoftExportRow) =>
  one.datpr === other.datpr ? inCzech(one.person_name, other.person_name) : one.datpr < other.datpr ? -1 : 1

answer(EkosoftExportApi.export, async ({ dateFrom, dateTo, driver }) => {
  const { from, to } = wholeDays(dateFrom, dateTo)
  const codes = accountingCodes()
  // a night's work of the day before, or somebody else's, may have been exported with what is in these lines now
  const period = { from: addDays(from, -1), to }
  const lines = follow(period, [], await madeIn(period, undefined, codes))
  const isAsked = ({ datpr, person_id }: StoredLine) => datpr >= dayOf(from) && (!driver || person_id === driver)
  return rowsOf(lines.filter(isAsked), codes)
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
    for (const row of rowsOf([line], accountingCodes())) {
      // what stands in the file is what stands here, and no colleague has just taken it too
      unchangedSince(row, before)
      const [fault] = checkErrors(row)
      if (fault) throw new Failure(409, fault)
    }
    // who takes all lines once more changes nothing in them
    if (line.exported) return
    const amount = amountOf(line.work ?? line, line.multiplication)
    PayrollLines.update(line._id, { $set: { exported: { at: new Date(), amount } } })
    for (const work_id of worksIn(line)) PayrollPaidWorks.insert({ work_id, line_id: line._id })
  }),
)

const isSame = (one: unknown, other: unknown) => (one ?? null) === (other ?? null)

answer(EkosoftApi.save, ({ _id, before, ...values }) =>
  transact(() => {
    const line = lineOf(_id)
    // the accounting has these figures
    if (line.exported) throw new Failure(409, 'reports.payroll.locked')
    unchangedSince(line, before, values)
    const given = Object.keys(before ?? values).filter(isCorrectable)
    const { work, corrected = {} } = line
    // whoever enters the same once more has seen what has become of the work
    const seen = given.filter(field => !isSame(values[field], line[field]) || field in corrected)
    const now = { ...line, ...Object.fromEntries(seen.map(field => [field, values[field]])) }
    PayrollLines.update(_id, {
      $set: {
        ...now,
        mzda: wageOf(now, line.multiplication),
        corrected: { ...corrected, ...Object.fromEntries(seen.map(field => [field, work?.[field] ?? null])) },
      },
    })
  }),
)

answer(EkosoftApi.takeBack, ({ _id }) =>
  transact(() => {
    if (!lineOf(_id).exported) throw new Failure(409, 'reports.payroll.notExported')
    PayrollLines.update(_id, { $unset: { exported: true } })
    PayrollPaidWorks.remove(ownedWhere({ line_id: _id }))
  }),
)
