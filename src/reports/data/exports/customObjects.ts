import type { Activity } from '../../../activities/data/activities.ts'
import { formatDatesFromTo } from '../../../core/data/formatting.ts'
import { textTable } from '../../../platform/data.ts'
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
        [
          ...[objectName(work), formatDatesFromTo(work.from_date, work.to_date)],
          ...[inputsOf(work).join(', '), productOf(work)],
        ].map(quoted),
      ),
    )
    .join('')
