// What the book of fertilisers tells of each crop, of each work on it and of all that was spread. A column stands here once,
// for the file and for the page, which is printed too; one that lacks either doesn't compile.
import { whenWorked } from '../../activities/data/whenWorked.ts'
import {
  formatDatesFromTo,
  formatDatesFromToShort,
  number,
  semiPreciseNumber,
  wholeNumber,
} from '../../core/data/formatting.ts'
import { Units } from '../../core/data/units.ts'
import { t, textTable } from '../../platform/data.ts'
import { csvNumber } from '../../widgets/data/sheets.ts'
import { codeIn, cropIn, mixtureIn, validityOf } from './exports/csv.ts'
import type { FertilizerInputRow } from './fertilizerInputs.ts'
import { countedNitrogen, type FertilizerActivityRow, type FertilizerReportRow } from './fertilizerRows.ts'
import { rangeOf, verdictOf } from './nitrogenVerdict.ts'
import { blockThen, type CellTexts, type OnPage, pageColumns, textsByCell } from './pageTexts.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const names = [
  'district',
  'name',
  'square',
  'code',
  'crop',
  'cropSeason',
  'catchCrop',
  'mixture',
  'area',
  'coveredArea',
  'datePasture',
  'dateTiling',
  'fertilizerAnimals',
  'doseKgHa',
  'doseLHa',
  'nitrogenContentMass',
  'nitrogenContentVolume',
  'nitrogenKgHa',
  'nitrogenMax',
  'nitrogenYield',
  'nitrogenEffect',
  'total',
  'blockThen',
  'sown',
] as const
const heading = textTable('packages.ui-reports.pages.Report_fields_fertilizers_page.exportHeaders.', names)
const label = textTable('packages.ui-reports.pages.Report_fields_fertilizers_page.labels.', ['noCrop', 'pasture'])

/** Cells of a work and of one of its inputs on the page. */
export const pageCells = pageColumns({
  period: { heading: () => t('reports.book.fieldAndPeriod') },
  input: { heading: () => t('reports.fertilizers.fertilizer') },
  area: { heading: () => t('reports.book.hectares'), align: 'right' },
  dose: { heading: () => t('reports.fertilizers.dose'), align: 'right' },
  nitrogen: { heading: () => t('reports.fertilizers.nitrogen'), align: 'right' },
})
type PageCell = keyof typeof pageCells

/** A cell without a text is empty in the file. The page says the same as the file, or has words of its own. */
type Text = string | undefined
type OfCrop = (row: FertilizerReportRow, isNamed: boolean) => Text
type OfWork = (work: FertilizerActivityRow) => Text
type OfInput = (input: FertilizerInputRow) => Text
/** The page has what is told of the crop in the line of its field, above the works. */
type Column =
  | { crop: OfCrop; work?: never; input?: never }
  | { crop?: OfCrop; work: OfWork; input?: never; on: 'line of the field'; page?: never }
  | ({ crop?: OfCrop; work: OfWork; input?: never; page?: OfWork } & OnPage<PageCell>)
  | ({ crop?: OfCrop; input: OfInput; work?: never; page?: OfInput } & OnPage<PageCell>)

const columns: Record<(typeof names)[number], Column> = {
  district: { crop: row => row.landArea },
  name: { crop: row => row.fieldName },
  square: { crop: row => row.square },
  code: { crop: codeIn },
  crop: { crop: row => cropIn(row, label('noCrop')) },
  cropSeason: { crop: validityOf },
  catchCrop: { crop: row => (row.catchCrop ? 'x' : '') },
  mixture: {
    crop: row => (row.crops.length ? mixtureIn(row) : undefined),
    work: work => (work.straw_decomposition ? 'x' : ''),
    on: 'period',
    page: work => (work.straw_decomposition ? t('reports.fertilizers.straw') : undefined),
  },

  area: { work: work => semiPreciseNumber(work.landAreaHa), on: 'line of the field' },
  coveredArea: { work: work => semiPreciseNumber(work.coveredAreaHa), on: 'area', leads: true },
  datePasture: {
    work: work => whenWorked(work.fromDate, work.toDate),
    on: 'period',
    leads: true,
    page: work => formatDatesFromToShort(work.fromDate, work.toDate),
  },
  dateTiling: {
    work: work => (work.tillingFromDate ? formatDatesFromTo(work.tillingFromDate, work.tillingToDate) : undefined),
    on: 'period',
    page: ({ tillingFromDate: from, tillingToDate: to }) =>
      from ? t('reports.fertilizers.tilled', { when: formatDatesFromToShort(from, to) }) : undefined,
  },

  fertilizerAnimals: { input: sourceOf, on: 'input', leads: true, page: sourceOnPage },
  // the page has the dose as it was written down, be it in litres or by weight
  doseKgHa: {
    input: input => semiPreciseNumber(input.doseKg),
    on: 'dose',
    leads: true,
    page: input => (isInLitres(input) ? undefined : writtenDose(input)),
  },
  doseLHa: {
    input: input => semiPreciseNumber(input.isWeighed ? undefined : input.doseL),
    on: 'dose',
    leads: true,
    page: input => (isInLitres(input) ? writtenDose(input) : undefined),
  },
  nitrogenContentMass: {
    input: input => semiPreciseNumber(input.rates.N),
    on: 'nitrogen',
    page: ({ rates }) => (rates.N ? `${number(rates.N)}\u00a0%` : undefined),
  },
  nitrogenContentVolume: {
    input: ({ volumeRates }) => (volumeRates.N ? number(volumeRates.N) : undefined),
    on: 'nitrogen',
    page: ({ volumeRates }) =>
      volumeRates.N ? t('reports.fertilizers.ofVolume', { percent: number(volumeRates.N) }) : undefined,
  },
  nitrogenKgHa: {
    crop: row => semiPreciseNumber(countedNitrogen(row)),
    input: input => semiPreciseNumber(input.nutrients.N),
    on: 'nitrogen',
    leads: true,
  },
  nitrogenMax: { crop: limitOf },
  nitrogenYield: {
    crop: ({ nitrogenInputLimit, yieldLevel }) => (nitrogenInputLimit && yieldLevel ? String(yieldLevel) : undefined),
  },
  nitrogenEffect: {
    input: ({ nitrogenEffect }) => (nitrogenEffect === undefined ? undefined : csvNumber(nitrogenEffect)),
    on: 'nitrogen',
    page: ({ rates, nitrogenEffect: percent }) =>
      rates.N && percent ? t('reports.fertilizers.effect', { percent }) : undefined,
  },
  total: {
    input: ({ absoluteValueInput: whole }) => whole && `${semiPreciseNumber(whole.dose)} ${whole.dose_unit}`,
    on: 'dose',
  },
  blockThen: { work: work => work.blockThen, on: 'period', page: blockThen },
  sown: { crop: cropHectares },
}

/** "Krávy(pastva 10,00 ks)" */
function sourceOf({ fertilizerSource, inputType, animalsCount, animalsCountUnit }: FertilizerInputRow): string {
  const name = fertilizerSource || '-'
  return inputType === 'pasture'
    ? `${name}(${label('pasture')} ${number(animalsCount)} ${animalsCountUnit ?? ''})`
    : name
}
function sourceOnPage({ fertilizerSource, inputType, animalsCount, animalsCountUnit }: FertilizerInputRow): string {
  const what = fertilizerSource || '-'
  const herd = { what, animals: number(animalsCount, 0), unit: animalsCountUnit ?? '' }
  return inputType === 'pasture' ? t('reports.fertilizers.grazing', herd) : what
}

/** What the register has lost, or never knew, has a dose all the same. */
const unitOf = ({ nitrogenDoseUnit, dose_unit = '' }: FertilizerInputRow) => nitrogenDoseUnit ?? dose_unit
const isInLitres = (input: FertilizerInputRow) => Units.LIQUID_VALUES.includes(unitOf(input))
const writtenDose = (input: FertilizerInputRow) =>
  [semiPreciseNumber(input.nitrogenDose ?? input.dose), unitOf(input)].filter(Boolean).join(' ')

/** Hectares that the crop has of the soil block, where that is larger. The page has them in the line of the field. */
function cropHectares(row: FertilizerReportRow): Text {
  const [work] = row.activities
  const [own, block] = [work?.fieldAreaHa, work?.landAreaHa].map(semiPreciseNumber)
  return sownHectares(row) ?? (row.crop && work?.fieldAreaHa && own !== block ? own : undefined)
}

/** Hectares that the nitrogen is held against, where the crop was sown on less than it was entered for. */
export function sownHectares({ partSown, activities: [work] }: FertilizerReportRow): Text {
  const hectares = work?.fieldAreaHa ?? work?.landAreaHa
  return partSown && hectares ? semiPreciseNumber(partSown * hectares) : undefined
}

/** Where there is no number, why, and what can be told all the same. */
function limitOf(row: FertilizerReportRow): Text {
  if (row.nitrogenInputLimit) return wholeNumber(row.nitrogenInputLimit)
  return verdictOf(row) || [row.nitrogenInputError, rangeOf(row)].filter(Boolean).join(' ') || undefined
}

interface FertilizerLine {
  work: FertilizerActivityRow | undefined
  input: FertilizerInputRow
}

const namesIn = (isNamed: boolean) => names.filter(name => isNamed || name !== 'name')
export const fileHeadings = (isNamed: boolean): string[] => namesIn(isNamed).map(name => heading(name))

/** The balance of nutrients has some of these columns too. */
export type FertilizerColumn = (typeof names)[number]
export const cropCell = (name: FertilizerColumn, row: FertilizerReportRow, isNamed = false): Text =>
  columns[name].crop?.(row, isNamed)
/** What all inputs of a work have in common stands in the line of the first. */
export function inputCell(name: FertilizerColumn, work: FertilizerActivityRow, input: FertilizerInputRow): Text {
  const column = columns[name]
  return column.input ? column.input(input) : work.inputs[0] === input ? column.work?.(work) : undefined
}

export const cropCells = (row: FertilizerReportRow, isNamed: boolean): Text[] =>
  namesIn(isNamed).map(name => cropCell(name, row, isNamed))
export const inputCells = (work: FertilizerActivityRow, input: FertilizerInputRow, isNamed: boolean): Text[] =>
  namesIn(isNamed).map(name => inputCell(name, work, input))

/** What the page says of a work, of one of its inputs, or of both, cell by cell. */
export const pageTexts = ({ work, input }: Partial<FertilizerLine>): Record<PageCell, CellTexts> =>
  textsByCell(
    pageCells,
    Object.values(columns).flatMap(column => {
      if (column.input) return input ? { ...column, text: (column.page ?? column.input)(input) } : []
      if (!column.work || !work || column.on === 'line of the field') return []
      return { ...column, text: (column.page ?? column.work)(work) }
    }),
  )
