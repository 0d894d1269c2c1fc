import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { hangsOnField, onMerged, onParts, onReturned } from '../../fields/data/hangsOnField.ts'
import { Activities, type Activity } from '../data/activities.ts'

// Work that was done stays with the field that it was done on. What is still to be done passes to the field's successors.

type Areas = NonNullable<Activity['land_areas']>

function pass({ _id, planned, done, land_areas }: Activity, successors: (areas: Areas) => Areas): void {
  if (!planned || done || !land_areas) return
  const areas = successors(land_areas)
  const covered_area = computeActivityCompleteArea({ land_areas: areas })
  Activities.update(_id, { $set: { land_areas: areas, covered_area } })
}

const onAnyOf = (fields: readonly { _id: string }[]) => (area: { land_area_id: string }) =>
  fields.some(({ _id }) => _id === area.land_area_id)

hangsOnField<Activity>({
  collection: Activities,
  by: 'land_areas.land_area_id',
  divided: (activity, division) => pass(activity, areas => onParts(areas, division)),
  merged: (activity, merger) =>
    pass(activity, areas => {
      const joined = areas
        .filter(onAnyOf(merger.fields))
        .map(({ land_area_id, covered_area }) => ({ land_area_id, covered_area }))
      return onMerged(areas, merger).map(area => (area.land_area_id === merger.made._id ? { ...area, joined } : area))
    }),
  returned: (activity, what) =>
    pass(activity, areas => {
      const joined = areas.find(area => area.joined && onAnyOf(what.parts)(area))?.joined ?? []
      const had = what.wholes.filter(({ _id }) => joined.some(area => area.land_area_id === _id))
      const isBack = onAnyOf(what.wholes)
      return onReturned(areas, what, had.length ? had : what.wholes).map(area =>
        isBack(area) ? { ...area, joined: undefined } : area,
      )
    }),
})
