import type { ChosenField, ChosenGroup } from '../../../fields/offers.ts'
import { round } from '../../../core/data/numbers.ts'

interface Group {
  _id: string
  land_areas: readonly { land_area_id: string; covered_area?: number | undefined }[]
}

// A group is a way to choose its fields: they are what was worked, so nothing is counted twice.

const hectaresOf = (land: readonly { covered_area?: number | undefined }[]) =>
  round(
    land.reduce((sum, { covered_area }) => sum + (covered_area ?? 0), 0),
    4,
  )

/** The groups among those that were pointed at whose fields are all still chosen, with the hectares of these. */
export function groupsIn(land: readonly ChosenField[], groups: readonly Group[]): ChosenGroup[] {
  const chosen = new Map(land.map(field => [field.land_area_id, field]))
  return groups.flatMap(({ _id, land_areas }) => {
    const fields = land_areas.flatMap(member => chosen.get(member.land_area_id) ?? [])
    if (!fields.length || fields.length < land_areas.length) return []
    return [{ land_areas_group_id: _id, covered_area: hectaresOf(fields) }]
  })
}

/** The fields once these groups are chosen instead of those before: hectares of a group are shared by its fields. */
export function withGroups(
  land: readonly ChosenField[],
  before: readonly ChosenGroup[],
  now: readonly ChosenGroup[],
  groups: readonly Group[],
): ChosenField[] {
  const hectares = new Map(land.map(field => [field.land_area_id, field.covered_area]))
  const membersOf = (id: string) => groups.find(({ _id }) => _id === id)?.land_areas ?? []
  for (const { land_areas_group_id: id } of before)
    if (!now.some(group => group.land_areas_group_id === id))
      for (const { land_area_id } of membersOf(id)) hectares.delete(land_area_id)
  for (const { land_areas_group_id: id, covered_area } of now) {
    const known = before.find(group => group.land_areas_group_id === id)
    if (known?.covered_area === covered_area) continue
    const members = membersOf(id)
    const whole = hectaresOf(members)
    for (const { land_area_id, covered_area: own = 0 } of members)
      hectares.set(land_area_id, whole ? round((own * covered_area) / whole, 4) : own)
  }
  return [...hectares].map(([land_area_id, covered_area]) => ({ land_area_id, covered_area }))
}
