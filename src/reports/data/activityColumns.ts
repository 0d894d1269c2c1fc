// What the book of works on land tells of each. A column stands here once, for the file and for the page, which is printed
// too; one that lacks either doesn't compile.
import { whenWorked } from '../../activities/data/whenWorked.ts'
import { typeLooks } from '../../activities/data/typeLooks.ts'
import { formatMinutes, number } from '../../core/data/formatting.ts'
import { TillingTypes } from '../../core/data/tables/tillingTypes.ts'
import { t, textTable } from '../../platform/data.ts'
import type { LandActivitiesRow, LandActivity } from './activitiesOnLand.ts'
import { cropIn, mixtureIn, validityOf } from './exports/csv.ts'
import { blockThen, linesByCell, pageColumns } from './pageTexts.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const fieldNames = ['name', 'district', 'square', 'code', 'crop', 'cropSeason', 'mixture'] as const
const workNames = ['area', 'coveredArea', 'date', 'activity', 'time', 'blockThen'] as const
const heading = textTable('packages.ui-reports.pages.Report_activities_page.exportHeaders.', [
  ...fieldNames,
  ...workNames,
])

/** Cells of a work on the page. */
export const pageCells = pageColumns({
  period: { heading: () => t('reports.book.fieldAndPeriod') },
  work: { heading: () => t('reports.book.work') },
  area: { heading: () => t('reports.book.hectares'), align: 'right' },
  covered: { heading: () => t('reports.book.worked'), align: 'right' },
  time: { heading: () => t('reports.book.time'), align: 'right' },
})
type PageCell = keyof typeof pageCells
type WorkText = (work: LandActivity) => string | undefined

/** Every book has these in the line of its field, above the works. */
const ofField: Record<(typeof fieldNames)[number], (row: LandActivitiesRow) => string | undefined> = {
  name: row => row.fieldName,
  district: row => row.landArea,
  square: row => row.square,
  code: row => row.code,
  crop: row => cropIn(row, t('packages.ui-reports.pages.Report_activities_page.labels.noCrop')),
  cropSeason: validityOf,
  mixture: mixtureIn,
}
const ofWork: Record<(typeof workNames)[number], { on: PageCell; file: WorkText; page?: WorkText }> = {
  // the page has the land block above the works
  area: { on: 'area', file: work => number(work.landAreaHa), page: work => number(work.fieldAreaHa) },
  coveredArea: { on: 'covered', file: work => number(work.coveredAreaHa) },
  date: { on: 'period', file: work => whenWorked(work.fromDate, work.toDate) },
  // "Orba" for a tillage whose kind is known
  activity: {
    on: 'work',
    file: work => TillingTypes.getLabel(work.tilling_type) || typeLooks.getTypeLabel(work.activity_type),
  },
  time: { on: 'time', file: work => formatMinutes(work.fieldDuration) },
  blockThen: { on: 'period', file: work => work.blockThen, page: blockThen },
}

export const fileHeadings = (): string[] => [...fieldNames, ...workNames].map(name => heading(name))
export const fieldCells = (row: LandActivitiesRow) => fieldNames.map(name => ofField[name](row))
export const workCells = (work: LandActivity) => workNames.map(name => ofWork[name].file(work))

export function pageTexts(work: LandActivity): Record<PageCell, string> {
  const texts = Object.values(ofWork).map(({ on, file, page = file }) => ({
    on,
    leads: true as const,
    text: page(work),
  }))
  const lines = Object.entries(linesByCell(pageCells, texts))
  return Object.fromEntries(lines.map(([cell, [text]]) => [cell, text])) as Record<PageCell, string>
}
