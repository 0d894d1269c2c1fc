import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import {
  hangsOnField,
  onLandAgain,
  onMerged,
  onOwnParts,
  onResized,
  onReturned,
  type Plot,
  type Return,
} from '../../fields/data/hangsOnField.ts'
import { uncutFieldOf } from '../../fields/data/endedFields.ts'
import { Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { hasNotedWrong, hectaresOn } from '../../fields/data/pastLand.ts'
import { MADE_OF, relativesOf } from '../../fields/data/relatives.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { owned, ownedWhere } from '../../platform/data.ts'
import { Activities, type Activity } from '../data/activities.ts'

// Work that was done stays with the field that it was done on. What is still to be done passes to the field's successors.
// Where fields are there again as if they had never been others, both are theirs.

type Areas = NonNullable<Activity['land_areas']>

const isToDo = ({ planned, done }: Activity) => !!planned && !done

function moveIfToDo(activity: Activity, successors: (areas: Areas) => Areas): void {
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

/** The fields whose land an area of a plan was before. */
function madeOf({ land_area_id, joined }: Areas[number]): string[] {
  if (joined) return joined.map(former => former.land_area_id)
  const land = Fields.find(owned(land_area_id), withoutOutline).fetch()
  return relativesOf(land, MADE_OF).map(({ _id }) => _id)
}

/** Those of the fields that are back whose land the work is on: several come back together where they had given land to one. */
function formerOf(areas: Areas, { wholes, parts, meanwhile }: Return): readonly Plot[] {
  if (wholes.length === 1) return wholes
  const former = new Set(areas.filter(onAnyOf([...parts, ...meanwhile])).flatMap(madeOf))
  const had = wholes.filter(({ _id }) => former.has(_id))
  return had.length ? had : wholes
}

const hectaresOf = (land: readonly { covered_area?: number | undefined }[]) =>
  land.reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)

/**
 * Divides a plan's areas into what is for the fields that are back, and what was planned for others that had given land to the same
 * one: that waits until they are back too.
 */
function withoutOthers(areas: Areas, { wholes, parts, meanwhile }: Return): [own: Areas, others: Areas] {
  const isBack = onAnyOf([...wholes, ...meanwhile])
  const own: Areas = []
  const others: Areas = []
  for (const area of areas) {
    const { joined = [], covered_area = 0 } = area
    const waiting = onAnyOf(parts)(area) ? joined.filter(former => !isBack(former)) : []
    if (!waiting.length) own.push(area)
    else if (waiting.length === joined.length) others.push(area)
    else {
      const hectares = covered_area * (hectaresOf(waiting) / hectaresOf(joined) || 0)
      own.push({ ...area, covered_area: covered_area - hectares, joined: joined.filter(isBack) })
      others.push({ ...area, covered_area: hectares, joined: waiting })
    }
  }
  return [own, others]
}

/** What other fields gave to those that had the land since. It isn't back, and must not count as if it were missing. */
function givenByOthers({ wholes, parts, meanwhile }: Return): Plot[] {
  const since = [...parts, ...meanwhile]
  const got = ownedWhere({ joined_into: { $in: since.map(({ _id }) => _id) } })
  const isKnown = onAnyOf([...wholes, ...since])
  return Fields.find(got, withoutOutline)
    .fetch()
    .filter(giver => !isKnown({ land_area_id: uncutFieldOf(giver) }))
}

hangsOnField<Activity>({
  collection: Activities,
  by: 'land_areas.land_area_id',
  divided: (activity, division) => moveIfToDo(activity, areas => onOwnParts(areas, division)),
  merged: (activity, merger) =>
    moveIfToDo(activity, areas => {
      // one of the fields may be back without the others, and then has its own part of the plan again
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
  resized: (activity, correction) => moveIfToDo(activity, areas => onResized(areas, correction)),
  returned: (activity, what) =>
    move(activity, areas => {
      if (!isToDo(activity)) return onLandAgain(areas, what, formerOf(areas, what))
      const [own, others] = withoutOthers(areas, what)
      const isBack = onAnyOf(what.wholes)
      const there = { ...what, wholes: [...what.wholes, ...givenByOthers(what)] }
      const back = onReturned(own, there, formerOf(own, what))
      return [...back.map(area => (isBack(area) ? { ...area, joined: undefined } : area)), ...others]
    }),
})
