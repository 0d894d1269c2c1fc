export interface WorkOnLand {
  land_areas?: readonly { land_area_id?: string | null; covered_area?: number | string | null }[] | null
  land_areas_groups?: readonly { land_areas_group_id?: string | null }[] | null
}

/** Hectares worked on all fields together. Groups don't count: their fields stand among the land areas. */
export function computeActivityCompleteArea(activity: WorkOnLand | null | undefined): number {
  return (activity?.land_areas ?? []).reduce((sum, { covered_area }) => sum + (Number(covered_area) || 0), 0)
}
