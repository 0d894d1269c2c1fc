import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import {
  hangsOnField,
  onLandAgain,
  onMerged,
  onOwnParts,
  onResized,
  onReturned,
} from '../../fields/data/hangsOnField.ts'
import { uncutFieldOf } from '../../fields/data/endedFields.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { hasNotedWrong, hectaresOn } from '../../fields/data/pastLand.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { owned } from '../../platform/data.ts'
import { Activities, type Activity } from '../data/activities.ts'

// Work that was done stays with the field that it was done on. What is still to be done passes to the field's successors.
// Where fields are there again as if they had never been others, both are theirs.

type Areas = NonNullable<Activity['land_areas']>

const isToDo = ({ planned, done }: Activity) => !!planned && !done

function pass(activity: Activity, successors: (areas: Areas) => Areas): void {
  if (isToDo(activity)) move(activity, successors)
}

function move({ _id, land_areas }: Activity, successors: (areas: Areas) => Areas): void {
  if (!land_areas) return
  const areas = successors(land_areas)
  const covered_area = computeActivityCompleteArea({ land_areas: areas })
  Activities.update(_id, { $set: { land_areas: areas, covered_area } })
}

const onAnyOf = (fields: readonly { _id: string }[]) => (area: { land_area_id: string }) =>
  fields.some(({ _id }) => _id === area.land_area_id)

hangsOnField<Activity>({
  collection: Activities,
  by: 'land_areas.land_area_id',
  divided: (activity, division) => pass(activity, areas => onOwnParts(areas, division)),
  merged: (activity, merger) =>
    pass(activity, areas => {
      const joined = areas.filter(onAnyOf(merger.fields)).map(({ land_area_id, covered_area }) => ({
        land_area_id: uncutFieldOf(Fields.findOne(owned(land_area_id))!),
        covered_area,
      }))
      return onMerged(areas, merger).map(area => (area.land_area_id === merger.made._id ? { ...area, joined } : area))
    }),
  corrected({ _id, from_date, land_areas = [] }, { field, now }) {
    const isWrong = (area: Areas[number]) =>
      area.land_area_id === field._id && hasNotedWrong(area, from_date, field, now)
    if (!land_areas.some(isWrong)) return
    const size = hectaresOn(now, from_date) ?? 0
    // work on all of the field by its right hectares goes by what that has: should this be the mistake, it is on a part again later
    const full = ({ covered_area = 0 }: Areas[number]) => (mayBeOtherLand(size, covered_area) ? size : undefined)
    const areas = land_areas.map(area => (isWrong(area) ? { ...area, full_area: full(area) } : area))
    // past the hooks: as much was worked, and what was booked stays as it is
    Activities.direct.update(_id, { $set: { land_areas: areas } })
  },
  resized: (activity, correction) => pass(activity, areas => onResized(areas, correction)),
  returned: (activity, what) =>
    move(activity, areas => {
      if (!isToDo(activity)) return onLandAgain(areas, what)
      const joined = areas.filter(onAnyOf(what.parts)).flatMap(area => area.joined ?? [])
      const had = what.wholes.filter(({ _id }) => joined.some(area => area.land_area_id === _id))
      const isBack = onAnyOf(what.wholes)
      return onReturned(areas, what, had.length ? had : what.wholes).map(area =>
        isBack(area) ? { ...area, joined: undefined } : area,
      )
    }),
})
