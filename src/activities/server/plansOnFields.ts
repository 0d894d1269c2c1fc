import { round } from '../../core/data/numbers.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { type Corrected, hangsOnField, type Plot, type Return } from '../../fields/data/hangsOnField.ts'
import { hectaresBack, onFieldBack, onMerged, onOwnParts, onResized } from '../../fields/data/listedFields.ts'
import { uncutFieldOf } from '../../fields/data/endedFields.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { hasNotedWrong, hectaresOn } from '../../fields/data/pastLand.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { owned, type Selector } from '../../platform/data.ts'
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

/** Gives a plan other fields, and notes what it had on those that are `passing` their land on: that may be taken back. */
function passOn(plan: Activity, successors: (areas: Areas) => Areas, passing: readonly Plot[] = []): void {
  if (!isToDo(plan) || !plan.land_areas) return
  const areas = successors(plan.land_areas)
  const had = passing.flatMap(({ _id, size }) =>
    plan.land_areas!.filter(isOn([{ _id }])).map(area => ({ ...noted(area), full_area: size })),
  )
  writePlan(plan, areas, [...hadBefore(plan).filter(area => !isOn(passing)(area)), ...had])
}
const writePlan = (plan: Activity, areas: Areas, before: Areas) =>
  write(plan, areas, { former_land: before.length ? { before, since: areas.map(noted) } : undefined })
const noted = ({ land_area_id, covered_area, joined }: Area) => ({ land_area_id, covered_area, joined })

/** A plan's areas with a field that is back in place of what it had become, with the hectares that the plan had there. */
function planBack(areas: Areas, before: Areas, what: Return): Areas {
  const { field } = what
  const had = before.find(isOn([field]))
  // its own hectares may have been put right since
  const [now] = had ? onResized([had], { field: { ...field, size: had.full_area }, size: field.size ?? 0 }) : []
  const hadOn = (id: string) => before.find(isOn([{ _id: id }]))?.covered_area
  return onFieldBack(areas, what, hadOn, counted => hectaresBack(counted, what, now?.covered_area)).map(area => ({
    ...area,
    joined: isOn([field])(area) ? had?.joined : area.joined?.filter(former => !isOn([field])(former)),
  }))
}

/** What is in the archive goes along: whoever undoes a merge or a deletion has it again where its land is by then. */
const worksOnFields = (which: Selector = {}) => ({
  collection: {
    find: ({ archived: _, ...theirs }: Selector, options: { limit: number }) =>
      Activities.find({ ...theirs, ...which }, options),
  },
  by: 'land_areas.land_area_id',
})

/** Hectares that were wrong are put right in what a work has noted of its field. */
function correct({ _id, from_date, land_areas = [] }: Activity, { field, now }: Corrected): void {
  const isWrong = (area: Areas[number]) => area.land_area_id === field._id && hasNotedWrong(area, from_date, field, now)
  if (!land_areas.some(isWrong)) return
  const size = hectaresOn(now, from_date) ?? 0
  // work on all of the field by its right hectares goes by what that has: should this be the mistake, it is on a part again later
  const full = ({ covered_area = 0 }: Areas[number]) => (mayBeOtherLand(size, covered_area) ? size : undefined)
  const areas = land_areas.map(area => (isWrong(area) ? { ...area, full_area: full(area) } : area))
  // past the hooks: as much was worked, and what was booked stays as it is
  Activities.direct.update(_id, { $set: { land_areas: areas } })
}

const toDo: Selector = { planned: true, done: { $ne: true } }

hangsOnField<Activity>({
  ...worksOnFields(toDo),
  // of a plan all is checked and booked anew, each time that its field changes
  most: { records: 600, characters: 3_000_000, refusal: 'activities.tooManyPlans' },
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
  corrected: correct,
  resized: (activity, correction) => passOn(activity, areas => onResized(areas, correction), [correction.field]),
  returned(plan, what) {
    const before = hadBefore(plan)
    writePlan(plan, planBack(plan.land_areas ?? [], before, what), planBack(before, before, what))
  },
})

hangsOnField<Activity>({
  ...worksOnFields({ $nor: [toDo] }),
  corrected: correct,
  returned: (work, what) => write(work, onFieldBack(work.land_areas ?? [], what)),
})
