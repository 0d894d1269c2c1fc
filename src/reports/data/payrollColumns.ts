/*
 * One table of columns sets the order of the cells in the exported file and names the fields in
 * error messages. A row passes through checkErrors, from whose texts getItemClass picks a colour
 * and getErrorText builds its list. payrollCsv writes whatever rows it is given and checks none of
 * them, while sumOf totals the columns that isSummed lets through.
 */
import { round } from '../../core/data/numbers.ts'
import { t, textTable } from '../../platform/data.ts'
import type { EkosoftExportRow, PayrollLine } from './payroll.ts'

const heading = textTable('packages.ui-reports.pages.EkosoftExportPage.td.', [
  'user_number',
  'order_index',
  'document_number',
  'proffesion_number',
  'work_date',
  'work',
  'wage_type',
  'work_type',
  'supplier',
  'internal_division',
  'work_rate',
  'work_days',
  'work_hours',
  'quantity',
  'wage',
  'price',
])

/** The columns of the file in its order; numbers stand bare in it, texts in quotes. */
const columns = [
  ['cprac', 'user_number', 'text'],
  ['pvedl', 'order_index', 'text'],
  ['doklad', 'document_number', 'text'],
  ['prof', 'proffesion_number', 'text'],
  ['datpr', 'work_date', 'text'],
  ['prace', 'work', 'text'],
  ['druhm', 'wage_type', 'text'],
  ['typpr', 'work_type', 'text'],
  ['dodpr', 'supplier', 'text'],
  ['vnitr', 'internal_division', 'text'],
  ['sazba', 'work_rate', 'number'],
  ['dny', 'work_days', 'number'],
  ['hodiny', 'work_hours', 'number'],
  ['mnoz', 'quantity', 'number'],
  ['mzda', 'wage', 'number'],
  ['cenapr', 'price', 'number'],
] as const satisfies readonly (readonly [keyof PayrollLine, Parameters<typeof heading>[0], 'text' | 'number'])[]

/**
 * The heading stays a function, so its text is looked up when it is asked for and not when the
 * module loads.
 */
export const payrollColumns = columns.map(([key, name, kind]) => ({ key, kind, heading: () => heading(name) }))
/**
 * The `!` relies on the key standing in `columns`; one without a column would throw here.
 */
const headingOf = (key: keyof PayrollLine) => payrollColumns.find(column => column.key === key)!.heading()

/**
 * sazba is a number too, but rates don't add up to anything.
 */
const summed = ['dny', 'hodiny', 'mnoz', 'mzda', 'cenapr'] as const
export const isSummed = (key: string): key is (typeof summed)[number] => (summed as readonly string[]).includes(key)
/** Of all lines, whichever are exported. */
export const sumOf = (rows: readonly PayrollLine[], key: (typeof summed)[number]): number =>
  round(
    rows.reduce((sum, row) => sum + (row[key] ?? 0), 0),
    2,
  )

const missing = (key: keyof PayrollLine) =>
  t('packages.ui-reports.pages.EkosoftExportPage.error.fieldIs0', { field: headingOf(key) })
const amounts = { dny: 'dny', hodiny: 'hodiny', množství: 'mnoz' } as const

/** Why a line can't go to the accounting; nothing stands for "none", "" and 0 alike. */
export function checkErrors(row: EkosoftExportRow): string[] {
  // Without a multiplication no amount is asked for; with 'množství' it is mnoz that must not be
  // empty or 0.
  const amount = row.multiplication && amounts[row.multiplication]
  return [
    ...(row.cprac
      ? []
      : [t('packages.ui-reports.pages.EkosoftExportPage.error.missingField', { field: headingOf('cprac') })]),
    ...(row.doklad ? [] : [missing('doklad')]),
    // whoever filled in a day that is paid would pay it twice
    ...(amount && !row[amount] && !row.dayPaidIn ? [missing(amount)] : []),
    ...row.errors,
  ]
}

/**
 * Errors win: an exported row that has one is red, not orange.
 */
export const getItemClass = (row: EkosoftExportRow): 'red' | 'orange' | undefined =>
  checkErrors(row).length ? 'red' : row.exported ? 'orange' : undefined

export const getErrorText = (row: EkosoftExportRow): string[] => [
  ...(row.exported ? [t('packages.ui-reports.pages.EkosoftExportPage.exportedMessage')] : []),
  ...checkErrors(row),
]

const quoted = (value: string) => `"${value.replaceAll('"', '""')}"`

/** The file that the accounting program takes in: no ";" or line end after the last cell. */
export function payrollCsv(rows: readonly PayrollLine[]): string {
  // The file is headed by the keys in capitals, such as "CPRAC", not by the translated headings.
  const headings = payrollColumns.map(({ key }) => quoted(key.toUpperCase()))
  const lines = rows.map(row =>
    payrollColumns.map(({ key }) => {
      const value = row[key]
      // The value's own type decides on the quotes, not `kind`: a missing one leaves the cell bare
      // and empty, and 0 is written as 0.
      return typeof value === 'string' ? quoted(value) : String(value ?? '')
    }),
  )
  return [headings, ...lines].map(cells => cells.join(';')).join('\n')
}
