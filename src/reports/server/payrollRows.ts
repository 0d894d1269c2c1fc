/*
 * Turns followed payroll lines into the rows that a page shows, with a short fingerprint of the
 * contents and a list of texts on what keeps the line from being paid. The work goes in two
 * passes: hours are first summed by person and day over all the lines, then each line is matched
 * with people, accounting codes and the changed lines that hold it back. The lighter list of
 * unsettled lines shares the same fingerprint and the same naming of people. Nothing is written to
 * the database here.
 */
import { createHash } from 'node:crypto'
import type { User } from '../../accounts/data/users.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import { getActivityTypeLabel } from '../../activities/data/typeLooks.ts'
import { UserActivities } from '../../activities/data/userActivities.ts'
import { inCzech, sortedInCzech } from '../../core/data/czech.ts'
import { formatDateShort } from '../../core/data/formatting.ts'
import { round } from '../../core/data/numbers.ts'
import { ownedWhere, t } from '../../platform/data.ts'
import type { EkosoftExportRow, ExportedLine, PayrollLine, StoredLine, UnsettledLine } from '../data/payroll.ts'
import { payrollColumns } from '../data/payrollColumns.ts'
import { hasChanged } from '../data/payrollLines.ts'
import { dayPaidIn, heldBackBy } from '../data/payrollPaid.ts'
import { type AccountingCodes, accountingCodes } from './payrollCodes.ts'
import { type Followed, hasLeftFarm, peopleByNumber, peopleOf } from './payrollFollow.ts'

/** A year of a large farm's lines goes back to the server in one message, so each is told in a few letters. */
export function versionOf(line: StoredLine): string {
  // The order of the columns is part of the fingerprint, so reordering them changes every version.
  // A missing value counts as null, and a new time of export gives a new version even when the
  // columns stay the same.
  const said = [...payrollColumns.map(({ key }) => line[key] ?? null), line.exported?.at.getTime() ?? null]
  // Eight characters of base64url carry 48 bits, enough to tell two states of one line apart, but
  // no unique key: the id has to travel with it.
  return createHash('sha256').update(JSON.stringify(said)).digest('base64url').slice(0, 8)
}

const asSeen = (line: StoredLine): ExportedLine => ({ _id: line._id, version: versionOf(line) })

/** What is missing in the farm's lists, of whom or of what, and where it is filled in. */
function missingIn(
  line: StoredLine,
  name: string,
  hasLeft: boolean,
  codes: AccountingCodes,
  ownTypes: ReadonlyMap<string, string>,
): string[] {
  // The first activity alone decides the type, and a name from the farm's own types goes before
  // the general label.
  const type = line.activities[0]?.activity_type ?? ''
  const work = ownTypes.get(type) ?? getActivityTypeLabel(type)
  const numbers = codes.works.get(type) ?? []
  // The texts are functions, so a translation is made just for the faults that apply. Whoever has
  // left the farm gets one text about both numbers instead of the two separate ones, and a rate of
  // zero is no fault, while a missing one is.
  const faults: [isFault: boolean, text: () => string][] = [
    [
      !line.cprac && !hasLeft,
      () =>
        codes.isAsked('ekosoftWorkers', 'user')
          ? t('reports.payroll.noWorker', { name })
          : t('reports.payroll.noWorkers'),
    ],
    [
      !line.druhm && !hasLeft,
      () =>
        codes.isAsked('ekosoftWagesTypes', 'user')
          ? t('reports.payroll.noWage', { name })
          : t('reports.payroll.noWages'),
    ],
    [hasLeft && !(line.cprac && line.druhm), () => t('reports.payroll.hasLeft', { name })],
    [!!line.druhm && (line.sazba ?? null) === null, () => t('reports.payroll.noRate', { name })],
    [
      !line.prace,
      () =>
        numbers.length
          ? t('reports.payroll.severalWorks', { work, numbers: numbers.join(', ') })
          : t('reports.payroll.noWork', { work }),
    ],
    [isWithoutTime(line), () => t('reports.payroll.noTime')],
    [!line.exported && hasChanged(line), () => t('reports.payroll.changedSinceCorrection')],
    [!!line.replaced, () => t('reports.payroll.replaced', { typed: inWords(line.replaced ?? []) })],
  ]
  return faults.flatMap(([isFault, text]) => (isFault ? text() : []))
}

/**
 * Tells typed values by column. Values 8, 8 and null in one column read as "8, –" after its
 * heading.
 */
const inWords = (typed: readonly Partial<PayrollLine>[]) =>
  payrollColumns
    .flatMap(({ key, heading }) => {
      // A key that is there with no value was emptied by hand and shows as a dash; a key that is
      // absent was not typed and adds nothing.
      const values = new Set(typed.flatMap(each => (key in each ? (each[key] ?? '–') : [])))
      return values.size ? `${heading()}: ${[...values].join(', ')}` : []
    })
    .join('; ')

/** All its time counts as other work, but there are hectares or money in it. */
const isWithoutTime = (line: StoredLine) =>
  line.multiplication !== 'množství' &&
  !line.hodiny &&
  line.work?.hodiny === 0 &&
  line.activities.some(({ from, to }) => from < to)

/**
 * The fallback serves both a person who was not found and one whose name comes out empty.
 */
const nameOf = (person: User | undefined) => getUserName(person) || t('reports.payroll.stranger')

export function unsettledOf(changed: readonly StoredLine[]): UnsettledLine[] {
  const people = peopleOf(changed.map(line => line.person_id))
  return changed
    .map(line => ({ ...asSeen(line), datpr: line.datpr, person_name: nameOf(people.get(line.person_id)) }))
    .sort((one, other) => (one.datpr < other.datpr ? -1 : 1))
}

/**
 * Needs at least one line, which its caller checks. Several lines of one day give the text with a
 * single date, otherwise the earliest and the latest day make a range.
 */
function maybePaidIn(exported: readonly StoredLine[]): string {
  const days = exported.map(({ datpr }) => datpr).sort()
  const [first, last] = [days[0], days.at(-1)]
  return first === last
    ? t('reports.payroll.maybePaid', { date: formatDateShort(first) })
    : t('reports.payroll.maybePaidInSome', { dates: `${formatDateShort(first)} - ${formatDateShort(last)}` })
}

/** The lines as the page shows them, each with what holds it back. */
export function rowsOf({ lines, changed }: Followed): EkosoftExportRow[] {
  const codes = accountingCodes()
  const people = peopleOf([...new Set(lines.map(line => line.person_id))])
  const byNumber = peopleByNumber(codes)
  // Gives names only where somebody else has the same number; the person of the line is then
  // listed among them, so that the page can show the whole clash.
  const namesWithNumberOf = ({ cprac, person_id }: StoredLine) => {
    const others = (byNumber.get(cprac ?? '') ?? []).filter(({ _id }) => _id !== person_id)
    return others.length ? sortedInCzech([people.get(person_id), ...others].map(nameOf), name => name) : undefined
  }
  const holding = heldBackBy(changed)
  const ownTypes = new Map(
    UserActivities.find(ownedWhere())
      .frozen()
      .map(({ type_id, name }) => [type_id, name]),
  )
  // The sums must be finished before the first row is made, since a row is judged by all the lines
  // of that person's day. Lines of 16 and 9 hours make 25, and both get the error unless they have
  // been exported.
  const hours = new Map<string, number>()
  const dayIn = ({ person_id, datpr }: StoredLine) => `${person_id} ${datpr}`
  for (const line of lines) hours.set(dayIn(line), round((hours.get(dayIn(line)) ?? 0) + (line.hodiny ?? 0), 2))
  return lines
    .map((line): EkosoftExportRow => {
      const hasLeft = hasLeftFarm(people.get(line.person_id))
      // The names with underscores are taken out just to keep those fields from the page; a new
      // field of a stored line reaches the page unless it is added here.
      const { user_id: _, company_id: _c, created: _d, key: _k, work: _w, works: _i, corrected: _r, ...others } = line
      const { replaced: _t, personal_rate: _p, is_away: _a, ...shown } = others
      const { exported, ...row } = shown
      // An exported line can be held back by nothing but its own later change; one that is still
      // to be exported asks which changed lines stand in its way.
      const unsettled = exported ? (exported.hasChanged ? [line] : []) : holding(line)
      const person_name = nameOf(people.get(line.person_id))
      const paidIn = dayPaidIn(line, lines).map(asSeen)
      // A set, because two checks may come to the same text and the page should say it once.
      const errors = new Set([
        ...missingIn(line, person_name, hasLeft, codes, ownTypes),
        ...(paidIn.length
          ? [t('reports.payroll.dayIsPaid', { name: person_name, date: formatDateShort(line.datpr) })]
          : []),
        ...(!exported && hours.get(dayIn(line))! > 24 ? [t('reports.payroll.tooManyHours')] : []),
        ...(unsettled.length ? [exported ? t('reports.payroll.changedSinceExport') : maybePaidIn(unsettled)] : []),
      ])
      // The record of the export is reduced to yes or no, and dayPaidIn is left out altogether
      // when the list is empty.
      return {
        ...row,
        version: versionOf(line),
        exported: !!exported,
        person_name,
        sameNumber: namesWithNumberOf(line),
        hasLeft,
        errors: [...errors],
        ...(paidIn.length && { dayPaidIn: paidIn }),
      }
    })
    .sort((one, other) => inOrder(one, other) || (one._id < other._id ? -1 : 1))
}

/**
 * By day, then by name in Czech order. Zero for the same day and name lets the caller decide by
 * id, so the order is stable between two loads.
 */
const inOrder = (one: EkosoftExportRow, other: EkosoftExportRow) =>
  one.datpr === other.datpr ? inCzech(one.person_name, other.person_name) : one.datpr < other.datpr ? -1 : 1
