import { whenWorked } from '../../../activities/data/whenWorked.ts'
import type { Activity } from '../../../activities/data/activities.ts'
import { round } from '../../../core/data/numbers.ts'
import type { ReportedObject } from '../../../definitions/data/customObjects.ts'
import { textTable } from '../../../platform/data.ts'
import { csvNumber } from '../../../widgets/data/sheets.ts'
import { byObject, inputsOf, objectName } from '../customObjects.ts'
import { line, quoted } from './csv.ts'

const headings = ['customObjects', 'fromDate', 'inputs', 'activityData'] as const
const heading = textTable('packages.ui-reports.pages.ReportCustomObjectsActivitiesPage.headersExport.', headings)

/** Works on the farm's objects as a table. */
export const objectWorksCsv = (works: readonly Activity[], productOf: (work: Activity) => string): string =>
  line(headings.map(name => heading(name))) +
  byObject(works)
    .map(work =>
      line(
        [objectName(work), whenWorked(work.from_date, work.to_date), inputsOf(work).join(', '), productOf(work)].map(
          quoted,
        ),
      ),
    )
    .join('')

const objectHeading = textTable('packages.ui-reports.pages.Report_custom_objects_page.exportHeaders.', [
  'object',
  'type',
  'area',
  'landArea',
  'landAreaSquare',
])

/** The farm's objects, one line for each soil block that they lie on. */
export const customObjectsCsv = (objects: readonly ReportedObject[]): string =>
  line((['object', 'type', 'area', 'landArea', 'landAreaSquare'] as const).map(name => objectHeading(name))) +
  objects
    .flatMap(({ name, type, area, landAreas }) => {
      const cells = [quoted(name ?? ''), quoted(type?.name ?? ''), area ? csvNumber(round(area, 4)) : '']
      const blocks = landAreas.map(({ land_area }) => [quoted(land_area.ZKOD), quoted(land_area.CTVEREC)])
      return (blocks.length ? blocks : [['', '']]).map(block => `${[...cells, ...block].join(';')}\n`)
    })
    .join('')
