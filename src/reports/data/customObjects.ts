import type { Activity } from '../../activities/data/activities.ts'
import { toLocaleString } from '../../core/data/formatting.ts'
import { as, date, list, method, record, text } from '../../platform/data.ts'
import { ReportInputItem } from './filters.ts'

const texts = () => list(text()).optional()

/** Works on what the farm has drawn on its map: heaps of manure, stacks and the like. */
export const CustomObjectsActivitiesReportApi = {
  getReport: method('Orvana_Reports_GetCustomObjectsActivitiesReport', {
    args: [
      record({
        from: date().optional(),
        to: date().optional(),
        activityType: texts(),
        customObjects: texts(),
        inputItems: list(ReportInputItem).optional(),
      }),
    ],
    may: 'evidences.view',
    on: 'reader',
    gives: as<Activity[]>(),
  }),
}

/** A work is listed under the first of its objects. */
const firstObject = ({ custom_objects }: Pick<Activity, 'custom_objects'>) => custom_objects?.[0]

/** Works of one object stand together, in the order in which they were done. */
export const byObject = <Work extends Pick<Activity, 'custom_objects'>>(works: readonly Work[]): Work[] => {
  const id = (work: Work) => firstObject(work)?.custom_object_id ?? ''
  return [...works].sort((one, other) => id(one).localeCompare(id(other)))
}

export const objectName = ({ custom_objects }: Pick<Activity, 'custom_objects'>): string =>
  (custom_objects ?? []).flatMap(({ name }) => name || []).join(', ')

const NOTHING = '-'
export const isSaid = (text: string): boolean => text !== NOTHING

/** "20,5kg/ha LAV 27" for each input; a dash where there is none. */
export function inputsOf({ inputs = [] }: Pick<Activity, 'inputs'>): string[] {
  const names = (inputs ?? []).flatMap(({ livestock, input_name, dose, dose_unit }) => [
    ...(livestock ? [`${toLocaleString(livestock.number)} ${livestock.feeding_category_name ?? ''}`.trim()] : []),
    ...(input_name ? [`${toLocaleString(dose)}${dose_unit ?? ''} ${input_name}`.trim()] : []),
  ])
  return names.length ? names : [NOTHING]
}

interface OwnType {
  type_id: string
  product_name?: string | null | undefined
}
/** "12t Kompost", by what the farm says that its own kind of work gives. */
export function productOf({ activity_data, activity_type }: Activity, types: readonly OwnType[]): string {
  const { yield: amount, yield_unit: unit } = (activity_data ?? {}) as { yield?: number; yield_unit?: string }
  const product = types.find(type => type.type_id === activity_type)?.product_name
  return `${toLocaleString(amount)}${unit ?? ''} ${product ?? ''}`.trim() || NOTHING
}
