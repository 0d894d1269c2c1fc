import { hectares } from '../../core/data/geometry/index.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { CustomObjects } from '../../definitions/data/customObjects.ts'
import type { Activity } from './activityRecords.ts'

/**
 * Hectares that doses are spread over. Work at one of the farm's own objects alone covers what that covers; beside fields
 * it only says where a product came from.
 */
export function treatedArea(work: Pick<Activity, 'land_areas' | 'custom_objects'>): number {
  const shapes = () =>
    work.custom_objects?.map(({ custom_object_id }) => CustomObjects.findOne(custom_object_id)?.polygon)
  return (
    computeActivityCompleteArea(work) ||
    (shapes() ?? []).reduce((sum, shape) => sum + (shape?.type === 'Polygon' ? hectares(shape) : 0), 0)
  )
}
