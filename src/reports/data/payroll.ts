import { maySeeWages } from '../../accounts/data/hourlyPrices.ts'
import {
  as,
  collection,
  date,
  type Doc,
  type DocumentOf,
  flag,
  free,
  list,
  method,
  number,
  record,
  text,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { MULTIPLICATIONS } from '../../definitions/data/schemas/enumerations.ts'

const words = () => text().max(100).optional()
const amount = () => number().min(0).max(100_000_000).optional()

/** What a person may correct in a line. */
const Correctable = record({
  cprac: words(),
  druhm: words(),
  doklad: words(),
  vnitr: words(),
  /** Kč */
  sazba: amount(),
  dny: amount(),
  hodiny: amount(),
  mnoz: amount(),
  cenapr: amount(),
})
export type Corrected = keyof typeof Correctable.fields
const isField = (key: string): key is Corrected => key in Correctable.fields

/** A person's own numbers are chosen in his record, as long as he has one. */
export const ofPerson = ['cprac', 'druhm'] as const
export const isCorrectable = (key: string, hasLeft: boolean): key is Corrected =>
  isField(key) && (hasLeft || !(ofPerson as readonly string[]).includes(key))

/** A line of the payroll, its fields by the names that the accounting program has for them. */
const PayrollLineSchema = Correctable.extend({
  /** Tells a person's second employment from the first. */
  pvedl: words(),
  prof: words(),
  /** "yyyy-MM-dd" */
  datpr: text().max(10),
  prace: words(),
  typpr: words(),
  dodpr: words(),
  mzda: amount(),
})
export type PayrollLine = Doc<typeof PayrollLineSchema>

/** What the wage is counted from, in the words of the accounting program. */
export type Multiplication = (typeof MULTIPLICATIONS)[number]

/** A work that a line was made from. */
export const EkosoftRowActivity = record({
  activity_id: text().optional(),
  activity_type: text().optional(),
  from: date(),
  to: date(),
  originalFromDate: date().optional(),
  originalToDate: date().optional(),
})
export type EkosoftRowActivity = Doc<typeof EkosoftRowActivity>

const { _id, user_id, company_id, created } = SchemaDefs.base()

/**
 * Lines follow the work that they are made from, but for what a person has corrected. One that was exported is paid: it
 * stays as it went out until somebody takes it back.
 */
export const PayrollLines = collection(
  'Orvana.PayrollLines',
  PayrollLineSchema.extend({
    _id,
    user_id,
    company_id,
    created,
    person_id: text(),
    /** Day, kind of work, machine and crop: which of the person's lines it is. */
    key: text().max(500),
    multiplication: text().allowed(MULTIPLICATIONS).optional(),
    activities: list(EkosoftRowActivity).max(10_000),
    /** The ids by which a work is known on whatever day, and in whatever record, it stands later. */
    works: list(text()).max(10_000).optional(),
    /** What the works make of the line by themselves; of an exported one, what they made of it then. */
    work: free<PayrollLine>().optional(),
    /** Of each field that was corrected, what the works had made of it then. */
    corrected: free<{ [F in Corrected]?: PayrollLine[F] | null }>().optional(),
    /** What somebody had typed into lines that some of its works stood in before: waits until the line is saved anew. */
    replaced: list(free<Partial<PayrollLine>>()).max(10_000).optional(),
    /** Its work is in another month now, or nowhere: what was typed into the line waits for it, and nobody sees the line. */
    is_away: flag().optional(),
    /** Kč an hour that the farm keeps for the person himself. */
    personal_rate: amount(),
    /** `hasChanged`: something else would be paid for its works now. */
    exported: record({ at: date(), hasChanged: flag().optional() }).optional(),
  }),
  { grows: true, indexes: ['company_id,datpr', 'user_id,datpr', 'exported.hasChanged'] },
)
export type StoredLine = DocumentOf<typeof PayrollLines>

/** Every work in a line that somebody has corrected: found at once, whichever day or person it has now. */
export const PayrollTypedWorks = collection(
  'Orvana.PayrollTypedWorks',
  record({ _id, user_id, company_id, created, work_id: text(), line_id: text() }),
  { grows: true, indexes: ['work_id', 'line_id'] },
)

/** Months in which work or rates have changed since their exported lines were last compared with them. */
export const PayrollDoubts = collection(
  'Orvana.PayrollDoubts',
  record({ _id, user_id, company_id, created, month: text().max(7) }),
  { grows: true, indexes: ['company_id,month', 'user_id,month'] },
)

/** An exported line as somebody saw it: it may have been taken back since, and exported once more. */
const ExportedLine = record({ _id: text(), version: text().max(20) })
export type ExportedLine = Doc<typeof ExportedLine>

/** A line as the page shows it. */
export interface EkosoftExportRow extends PayrollLine {
  _id: string
  /** Tells what the line says, and in which export, from anything that it may say later. */
  version: string
  multiplication?: Multiplication | undefined
  /** Why it can't be exported, and what to do. */
  errors: string[]
  exported: boolean
  /** Exported lines in which the whole day of a new one is paid. */
  dayPaidIn?: ExportedLine[] | undefined
  activities: EkosoftRowActivity[]
  person_id: string
  person_name: string
  /** All who have his number in the accounting, if he isn't the only one: they would be paid as one. */
  sameNumber?: string[] | undefined
  hasLeft: boolean
}

/** An exported line that no longer agrees with its work. */
export interface UnsettledLine extends ExportedLine {
  datpr: string
  person_name: string
}

/** Payroll is a record book, and it is all about wages. */
export const maySeePayroll = (): boolean => userIsInRoleOrIsCompanyAdmin('evidences.view') && maySeeWages()
export const mayEditPayroll = (): boolean => userIsInRoleOrIsCompanyAdmin('evidences.edit') && maySeePayroll()

/** A line as the caller saw it: two people who work on one month don't pay anything twice. */
const SeenLine = record({ activity_id: text(), version: text().max(20).optional() })
export type SeenLine = Doc<typeof SeenLine>

export const EkosoftExportApi = {
  /** Whole days, also where a bare date ends them. */
  export: method('Orvana_Reports_EkosoftExport', {
    args: [record({ dateFrom: date(), dateTo: date(), driver: text().optional() }).period('dateFrom', 'dateTo')],
    clean: true,
    may: () => maySeePayroll(),
    on: 'server',
    gives: as<EkosoftExportRow[]>(),
  }),

  /** Of all months, as they were when lines were last asked for. */
  unsettled: method('Orvana_Reports_EkosoftUnsettled', {
    args: [],
    may: () => maySeePayroll(),
    on: 'server',
    gives: as<UnsettledLine[]>(),
  }),

  /**
   * How many works of these days nobody has confirmed yet, which no wage counts. Whoever pays the wages may not even see the
   * works.
   */
  unconfirmed: method('Orvana_Reports_EkosoftUnconfirmed', {
    args: [record({ from: date(), to: date() }).period('from', 'to')],
    may: () => maySeePayroll(),
    on: 'server',
    gives: as<number>(),
  }),

  /** Whoever may take the wages to the accounting marks what he has taken. */
  markActivityAsExported: method('Orvana_Reports_MarkActivityAsExported', {
    args: [SeenLine],
    clean: true,
    may: () => maySeePayroll(),
    on: 'server',
  }),

  /** All lines of a file at once. What is answered stands in it; `reason` is why the first of the others doesn't. */
  markActivitiesAsExported: method('Orvana_Reports_MarkActivitiesAsExported', {
    args: [list(SeenLine).max(10_000)],
    clean: true,
    may: () => maySeePayroll(),
    on: 'server',
    gives: as<{ exported: EkosoftExportRow[]; refused: number; reason?: string | undefined }>(),
  }),
}

export const EkosoftApi = {
  /** Takes a whole row too; of the fields that `before` names, those that are missing were emptied. */
  save: method('Ekosoft_Ekosoft_SaveEkosoftActivity', {
    args: [Correctable.extend({ _id: text(), before: free<Partial<EkosoftExportRow>>().optional() })],
    clean: true,
    may: () => mayEditPayroll(),
    on: 'server',
  }),

  /**
   * Exported lines are new again, and are paid again unless the accounting has let go of them. Whoever exports them finds
   * out in the accounting what has to come back. `reason` is why the first of those that were refused is not.
   */
  takeBack: method('Ekosoft_Ekosoft_TakeBackExported', {
    args: [list(ExportedLine).max(10_000)],
    clean: true,
    may: () => maySeePayroll(),
    on: 'server',
    gives: as<{ takenBack: number; refused: number; reason?: string | undefined }>(),
  }),

  /** Lines of these people, or of all, that are not exported become what the works say, without anybody's corrections. */
  recount: method('Ekosoft_Ekosoft_RecountActivities', {
    args: [record({ from: date(), to: date(), users: list(text()) }).period('from', 'to')],
    clean: true,
    may: () => mayEditPayroll(),
    on: 'server',
  }),
}
