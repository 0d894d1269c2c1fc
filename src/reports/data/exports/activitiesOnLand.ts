import { fieldCells, fileHeadings, workCells } from '../activityColumns.ts'
import type { LandActivitiesRow } from '../activitiesOnLand.ts'
import { blanks, line, quoted } from './csv.ts'

/** The works on land blocks as a table: a line for the crop of each field, then one for each work. */
export const activitiesCsv = (report: readonly LandActivitiesRow[]): string =>
  line(fileHeadings()) +
  report
    .filter(row => row.activities.length)
    .flatMap(row => {
      const [field, works] = [fieldCells(row).map(quoted), row.activities.map(work => workCells(work).map(quoted))]
      const [ofField, ofWork] = [blanks(field.length), blanks(works[0]!.length)]
      return [line([...field, ...ofWork]), ...works.map(work => line([...ofField, ...work]))]
    })
    .join('')
