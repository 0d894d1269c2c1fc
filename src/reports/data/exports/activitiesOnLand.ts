import { typeLooks } from '../../../activities/data/typeLooks.ts'
import { formatDatesFromTo, number } from '../../../core/data/formatting.ts'
import { TillingTypes } from '../../../core/data/tables/tillingTypes.ts'
import { t, textTable } from '../../../platform/data.ts'
import type { LandActivitiesRow, LandActivity } from '../activitiesOnLand.ts'
import { blanks, line, mixtureOf, quoted, validityOf } from './csv.ts'

const headings = [
  'name',
  'district',
  'square',
  'code',
  'crop',
  'cropSeason',
  'mixture',
  'area',
  'coveredArea',
  'date',
  'activity',
] as const
const heading = textTable('packages.ui-reports.pages.Report_activities_page.exportHeaders.', headings)

/** "Orba" for a tillage whose kind is known. */
export const workName = ({ activity_type, tilling_type }: LandActivity): string =>
  TillingTypes.getLabel(tilling_type) || typeLooks.getTypeLabel(activity_type)

/** The works on land blocks as a table: a line for the crop of each field, then one for each work. */
export function activitiesCsv(report: readonly LandActivitiesRow[]): string {
  const lines = report
    .filter(row => row.activities.length)
    .flatMap(row => [
      line([
        quoted(row.fieldName),
        quoted(row.landArea),
        quoted(row.square),
        quoted(row.code),
        quoted(row.crop || t('packages.ui-reports.pages.Report_activities_page.labels.noCrop')),
        quoted(validityOf(row)),
        mixtureOf(row),
        ...blanks(4),
      ]),
      ...row.activities.map(activity =>
        line([
          ...blanks(7),
          quoted(number(activity.landAreaHa)),
          quoted(number(activity.coveredAreaHa)),
          quoted(formatDatesFromTo(activity.fromDate, activity.toDate)),
          quoted(workName(activity)),
        ]),
      ),
    ])
  return line(headings.map(name => heading(name))) + lines.join('')
}
