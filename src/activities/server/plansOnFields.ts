import { round } from '../../core/data/numbers.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import {
  hangsOnField,
  onMerged,
  onOwnParts,
  onResized,
  type Plot,
  type Return,
} from '../../fields/data/hangsOnField.ts'
import { uncutFieldOf } from '../../fields/data/endedFields.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { originsOf } from '../../fields/data/landOrigins.ts'
import { hasNotedWrong, hectaresOn } from '../../fields/data/pastLand.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { owned } from '../../platform/data.ts'
import { Activities, type Activity, type ActivityDraft } from '../data/activities.ts'

// Work that was done stays with the field that it was done on. What is still to be done passes to the field's successors.
// Where fields are there again as if they had never been others, both are theirs: A gave 3 ha to a new C, and B 2 ha, and all 5 were
// tilled there. Once A is back, it has 3 of these, and the other 2 wait for B where they are.

type Areas = NonNullable<Activity['land_areas']>
type Area = Areas[number]

const isToDo = ({ planned, done }: Activity) => !!planned && !done

const isOn =
  (fields: readonly { _id: string }[]) =>
  ({ land_area_id }: Pick<Area, 'land_area_id'>): boolean =>
    fields.some(({ _id }) => _id === land_area_id)

function write({ _id, land_areas }: Activity, areas: Areas, more: Pick<ActivityDraft, 'former_land'> = {}): void {
  if (!land_areas) return
  const covered_area = computeActivityCompleteArea({ land_areas: areas })
  Activities.update(_id, { $set: { land_areas: areas, covered_area, ...more } })
}

/** What a plan had on fields that have become others; nothing once somebody has changed the plan's hectares since. */
function hadBefore({ land_areas = [], former_land }: Activity): Areas {
  const isSame = (since: Area) =>
    land_areas.some(
      ({ land_area_id, covered_area = 0 }) =>
        land_area_id === since.land_area_id && round(covered_area, 2) === round(since.covered_area ?? 0, 2),
    )
  return former_land?.since.every(isSame) ? former_land.before : []
}

/** Hectares of areas together, if any of them has some noted. */
function hectaresOf(areas: readonly Pick<Area, 'covered_area'>[]): number | undefined {
  const noted = areas.flatMap(({ covered_area }) => covered_area ?? [])
  return noted.length ? noted.reduce((sum, hectares) => sum + hectares, 0) : undefined
}

/** Gives a plan other fields, and notes what it had on those that are `passing` their land on: that may be taken back. */
function passOn(plan: Activity, successors: (areas: Areas) => Areas, passing: readonly Plot[] = []): void {
  if (!isToDo(plan) || !plan.land_areas) return
  const areas = successors(plan.land_areas)
  const had = passing.flatMap(({ _id, size }) =>
    plan.land_areas!.filter(isOn([{ _id }])).map(area => ({ ...noted(area), full_area: size })),
  )
  const before = [...hadBefore(plan).filter(area => !isOn(passing)(area)), ...had]
  write(plan, areas, { former_land: before.length ? { before, since: areas.map(noted) } : undefined })
}
const noted = ({ land_area_id, covered_area, joined }: Area) => ({ land_area_id, covered_area, joined })

type Joined = NonNullable<Area['joined']>

/**
 * The fields that a plan was joined from, as far back as those that are there again. A and B had become C, and that became E
 * together with D: once A is back, the plan on E was joined from A, B and D.
 */
function joinedFromThoseBack(joined: Joined, wholes: readonly Plot[], before: Areas): Joined {
  return joined.flatMap(former => {
    if (isOn(wholes)(former)) return [former]
    const earlier = joinedFromThoseBack(before.find(isOn([{ _id: former.land_area_id }]))?.joined ?? [], wholes, before)
    const share = (former.covered_area ?? 0) / (hectaresOf(earlier) || 1)
    if (!earlier.some(isOn(wholes))) return [former]
    return earlier.map(each => ({ ...each, covered_area: each.covered_area && each.covered_area * share }))
  })
}

/** Whether a field was made of others. A plan that was joined as it was made is all its own, though the field was divided since. */
const isMadeOf = (former: readonly Plot[]) => (field: Plot) => {
  const isFormer = (_id: string) => former.some(each => each._id === _id)
  return !isFormer(field._id) && [...originsOf([field], former).keys()].some(isFormer)
}

/**
 * Divides an area among the fields that its land came from. What is of those that are not back waits together where it is.
 * A plan may have been `joined` from the land of some of them alone.
 */
function byOrigin(area: Area, wholes: readonly Plot[], before: Areas): Areas {
  const { land_area_id, covered_area } = area
  const joined = joinedFromThoseBack(area.joined ?? [], wholes, before)
  const former = joined.map(each => ({ _id: each.land_area_id, size: each.covered_area }))
  const isOfAll = !former.length || wholes.some(isMadeOf(former))
  const shares = [...originsOf(isOfAll ? [{ _id: land_area_id }] : former, wholes)].map(([_id, share]) => ({
    land_area_id: _id,
    covered_area: covered_area && round(covered_area * share, 4),
  }))
  const waiting = shares.filter(share => !isOn(wholes)(share))
  return [
    ...shares.filter(isOn(wholes)).map(share => ({ ...area, ...share, joined: undefined })),
    ...(waiting.length ? [{ ...area, covered_area: hectaresOf(waiting), joined: waiting }] : []),
  ]
}

/**
 * The areas with the fields that are back in place of what these had become, each with as many hectares as it had there.
 * `before` is what a plan had on fields that have become others.
 */
function onFieldsBack(
  areas: Areas,
  { wholes, parts, meanwhile }: Return,
  before: Areas = [],
  asBefore = (area: Area, _field: Plot) => area,
) {
  const since = areas.filter(isOn([...parts, ...meanwhile]))
  const divided = since.flatMap(area => byOrigin(area, wholes, before))
  const back = wholes.flatMap(field => {
    const own = divided.filter(isOn([field]))
    if (!own[0]) return []
    const { full_area } = own[0]
    const area = { ...own[0], covered_area: hectaresOf(own), ...(full_area !== undefined && { full_area: field.size }) }
    return [asBefore(area, field)]
  })
  const waiting = divided.filter(area => !isOn(wholes)(area))
  return areas.flatMap(area => (area === since[0] ? [...back, ...waiting] : since.includes(area) ? [] : [area]))
}

/** A plan's area on a field that is back, where nobody knows what it had there before. */
function planned(area: Area, { size = Infinity }: Plot, { wholes, parts }: Return): Area {
  const { covered_area } = area
  if (!covered_area) return area
  const land = parts.reduce((sum, part) => sum + (part.size ?? 0), 0)
  // what was for all of the smaller field that had followed is for all of this one
  const isForAll = wholes.length === 1 && !mayBeOtherLand(land, covered_area)
  return { ...area, covered_area: isForAll ? size : Math.min(covered_area, size) }
}

hangsOnField<Activity>({
  collection: Activities,
  by: 'land_areas.land_area_id',
  divided: (activity, division) => passOn(activity, areas => onOwnParts(areas, division), [division.field]),
  merged: (activity, merger) =>
    passOn(
      activity,
      areas => {
        // one of the fields may be back without the others, and then has its own part of the plan again
        const joined = areas.filter(isOn(merger.fields)).map(({ land_area_id, covered_area }) => ({
          land_area_id: uncutFieldOf(Fields.findOne(owned(land_area_id))!),
          covered_area,
        }))
        return onMerged(areas, merger).map(area => (area.land_area_id === merger.made._id ? { ...area, joined } : area))
      },
      merger.fields,
    ),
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
  resized: (activity, correction) => passOn(activity, areas => onResized(areas, correction)),
  returned(activity, what) {
    const { land_areas = [] } = activity
    if (!isToDo(activity)) return write(activity, onFieldsBack(land_areas, what))
    const before = hadBefore(activity)
    passOn(activity, areas =>
      onFieldsBack(areas, what, before, (area, field) => {
        const had = before.find(isOn([field]))
        if (!had || !field.size) return planned(area, field, what)
        // its own hectares may have been put right since
        const [now] = onResized([had], { field: { ...field, size: had.full_area }, size: field.size })
        return { ...area, covered_area: now!.covered_area, joined: had.joined }
      }),
    )
  },
})
