// What the book of plant protection tells of each spraying. A column stands here once, for the file and for the page, which is
// printed too; one of a work or a product that lacks either doesn't compile. What is told of the field, the page has in
// ../ui/book/FieldCell.vue. A value has to be in the rows, which ../server/protections.ts makes: what is missing there stays empty.
import { whenWorked } from '../../activities/data/whenWorked.ts'
import { number, preciseNumber, semiPreciseNumber } from '../../core/data/formatting.ts'
import { toLocaleFixed } from '../../core/data/numbers.ts'
import { Units } from '../../core/data/units.ts'
import { t, textTable } from '../../platform/data.ts'
import { codeIn, cropIn, mixtureIn, validityOf } from './exports/csv.ts'
import { blockThen, type CellLines, linesByCell, type OnPage, pageColumns } from './pageTexts.ts'
import type { PlantProtectionActivity, PlantProtectionInput, PlantProtectionRow } from './protections.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const names = [
  'district',
  'name',
  'square',
  'code',
  'crop',
  'cropValidity',
  'mixture',
  'area',
  'coveredArea',
  'applicationDate',
  'meansOfApplication',
  'agentName',
  'doseHa',
  'totalDose',
  'activeSubstance',
  'applicationPurpose',
  'applicationSuccessful',
  'registration',
  'blockThen',
] as const
const heading = textTable('packages.ui-reports.pages.Report_plants_protections_page.exportHeaders.', names)
const success = textTable('packages.ui-reports.components.Plants_protection_report_activity_row.labels.', ['yes', 'no'])
const effect = textTable('reports.protections.', ['worked', 'notWorked'])

/** Cells of a line on the page. */
export const pageCells = pageColumns({
  period: { heading: () => t('reports.book.fieldAndPeriod') },
  product: { heading: () => t('reports.protections.product') },
  reason: { heading: () => t('reports.protections.reason') },
  area: { heading: () => t('reports.book.hectares'), align: 'right' },
  dose: { heading: () => t('reports.fertilizers.dose'), align: 'right' },
})
export type PageCell = keyof typeof pageCells

/** A cell without a text is empty in the file. The page says the same as the file, or has words of its own. */
type Text = string | undefined
type Column =
  // every book has these in the line of its field, above the works
  | { of: 'field'; file(row: PlantProtectionRow, isNamed: boolean): Text }
  | { of: 'work'; file: WorkText; on: 'line of the field' }
  | ({ of: 'work'; file: WorkText; page?: WorkText } & OnPage<PageCell>)
  | ({ of: 'product'; file: ProductText; page?: ProductText } & OnPage<PageCell>)
type WorkText = (work: PlantProtectionActivity) => Text
type ProductText = (input: PlantProtectionInput, work: PlantProtectionActivity) => Text

const columns: Record<(typeof names)[number], Column> = {
  district: { of: 'field', file: row => row.landArea },
  name: { of: 'field', file: row => row.fieldName },
  square: { of: 'field', file: row => row.square },
  code: { of: 'field', file: codeIn },
  crop: { of: 'field', file: row => cropIn(row, t('reports.protections.noCrop')) },
  cropValidity: { of: 'field', file: row => (row.crop ? validityOf(row) : undefined) },
  mixture: { of: 'field', file: mixtureIn },

  area: { of: 'work', on: 'line of the field', file: work => number(work.landAreaHa) },
  // an object that is a point on the map has no hectares
  coveredArea: {
    of: 'work',
    on: 'area',
    leads: true,
    file: work => semiPreciseNumber(work.coveredAreaHa || undefined),
  },
  applicationDate: {
    of: 'work',
    on: 'period',
    leads: true,
    file: work => whenWorked(work.fromDate, work.toDate),
  },
  meansOfApplication: { of: 'work', on: 'period', file: work => work.applicationType },

  agentName: { of: 'product', on: 'product', leads: true, file: input => input.name, page: input => input.name || '-' },
  doseHa: {
    of: 'product',
    on: 'dose',
    leads: true,
    file: ({ dose, doseUnit }) => (dose === undefined ? undefined : `${preciseNumber(dose)} ${doseUnit}`),
  },
  totalDose: { of: 'product', on: 'dose', file: totalDose },
  activeSubstance: { of: 'product', on: 'product', file: substancesOf },
  applicationPurpose: { of: 'product', on: 'reason', leads: true, file: reasonsOf },
  applicationSuccessful: {
    of: 'product',
    on: 'reason',
    file: ({ isEfficient }) => (isEfficient === undefined ? undefined : success(isEfficient ? 'yes' : 'no')),
    page: ({ isEfficient }) => (isEfficient === undefined ? undefined : effect(isEfficient ? 'worked' : 'notWorked')),
  },
  registration: {
    of: 'product',
    on: 'product',
    file: ({ registration }) => registration || undefined,
    page: ({ registration: number }) => (number ? t('reports.protections.registration', { number }) : undefined),
  },
  blockThen: { of: 'work', on: 'period', file: work => work.blockThen, page: blockThen },
}

/** What was used of a product on the field. An amount on land that nobody has measured is that already. */
function totalDose({ dose, doseUnit }: PlantProtectionInput, { coveredAreaHa }: PlantProtectionActivity): Text {
  const unit = Units.getAbsoluteUnit(doseUnit)
  if (dose === undefined || (unit !== doseUnit && !coveredAreaHa)) return undefined
  return `${toLocaleFixed(unit === doseUnit ? dose : dose * coveredAreaHa, 4)} ${unit}`
}

function substancesOf({ activeSubs }: PlantProtectionInput): Text {
  return activeSubs?.map(({ name, dose, unit }) => `${name ?? ''} ${preciseNumber(dose)} ${unit ?? ''}`).join(', ')
}

/** What the product was used against. Several are named only as those that somebody has still to choose from. */
function reasonsOf({ purposes }: PlantProtectionInput): string {
  if (purposes.length < 2) return purposes[0] ?? ''
  return t('reports.protections.notChosen', { organisms: purposes.join(', ') })
}

/** A product that was sprayed, or a spraying that names none. */
export interface ProtectionLine {
  row: PlantProtectionRow
  work: PlantProtectionActivity
  input: PlantProtectionInput | undefined
  /** What the field and the spraying have in common for all their lines stands in the first. */
  isFirstOfField: boolean
  isFirstOfWork: boolean
}

export const linesOf = (row: PlantProtectionRow): ProtectionLine[] =>
  row.activities.flatMap((work, at) =>
    (work.inputs.length ? work.inputs : [undefined]).map((input, i) => ({
      row,
      work,
      input,
      isFirstOfField: !at && !i,
      isFirstOfWork: !i,
    })),
  )

const namesIn = (isNamed: boolean) => names.filter(name => isNamed || name !== 'name')
export const fileHeadings = (isNamed: boolean): string[] => namesIn(isNamed).map(name => heading(name))

/** The cells of the file; a spraying without a product ends before those, if nothing else stands behind them. */
export function fileCells({ row, work, input, ...is }: ProtectionLine, isNamed: boolean): Text[] {
  const shown = namesIn(isNamed).map(name => columns[name])
  const cells = shown.map((column): Text => {
    if (column.of === 'field') return is.isFirstOfField ? column.file(row, isNamed) : undefined
    if (column.of === 'work') return is.isFirstOfWork ? column.file(work) : undefined
    return input && column.file(input, work)
  })
  return input ? cells : cells.slice(0, shown.map(({ of }) => of !== 'product').lastIndexOf(true) + 1)
}

/** What the page says of the spraying, unless that stands above already, and of its product, cell by cell. */
export const pageTexts = (
  { work, input }: Pick<ProtectionLine, 'work' | 'input'>,
  withWork = true,
): Record<PageCell, CellLines> =>
  linesByCell(
    pageCells,
    Object.values(columns).flatMap(column => {
      if (column.of === 'product') return input ? { ...column, text: (column.page ?? column.file)(input, work) } : []
      if (column.of === 'field' || column.on === 'line of the field' || !withWork) return []
      return { ...column, text: (column.page ?? column.file)(work) }
    }),
  )
