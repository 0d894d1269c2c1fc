import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { hangsOnField, onMerged, onParts } from '../../fields/data/hangsOnField.ts'
import { Activities, type Activity } from '../data/activities.ts'

// Work that was done stays with the field that it was done on. What is still to be done passes to the field's successors.

type Areas = NonNullable<Activity['land_areas']>

function pass({ _id, planned, done, land_areas }: Activity, successors: (areas: Areas) => Areas): void {
  if (!planned || done || !land_areas) return
  const areas = successors(land_areas)
  const covered_area = computeActivityCompleteArea({ land_areas: areas })
  Activities.update(_id, { $set: { land_areas: areas, covered_area } })
}

hangsOnField<Activity>({
  collection: Activities,
  by: 'land_areas.land_area_id',
  divided: (activity, division) => pass(activity, areas => onParts(areas, division)),
  merged: (activity, merger) => pass(activity, areas => onMerged(areas, merger)),
})
