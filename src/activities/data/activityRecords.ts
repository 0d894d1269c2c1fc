import {
  collection,
  companyWiseIdQuery,
  type Doc,
  type Input,
  newId,
  ownedWhere,
  securityQueryWrapper,
  type Selector,
} from '../../platform/data.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { all, live } from './filterQuery.ts'
import { BY_DATES, confirmed, inOrder, notPlanned, overlapping, SCOUT, withInput } from './finderQueries.ts'
import { ActivitySchema } from './schemas/activities.ts'
import { typeQuestions } from './typesOfWork.ts'

export type Activity = Doc<typeof ActivitySchema> & { _id: string }
/** An activity as a form or another area puts it together. */
export type ActivityDraft = Partial<Input<typeof ActivitySchema>>

type Person = string | undefined

export const asked = (userId: Person, ...conditions: Parameters<typeof all>): Selector => {
  const own = userId ? securityQueryWrapper({}, userId) : ownedWhere()
  return all(own, ...conditions)
}

/**
 * The farm's work. Activities change through the methods of `ActivitiesApi`, and every change goes through the hooks of
 * this collection: the warehouses book their moves there, in the same transaction.
 */
export const Activities = collection('Kelmora.Activities', ActivitySchema, {
  grows: true,
  indexes: [
    // lists show the newest first: with the whole order in an index, the database doesn't take another and sort all works
    'company_id,activity_type,from_date',
    'user_id,activity_type,from_date',
    'company_id,from_date,to_date',
    'user_id,from_date,to_date',
    'machine_id,from_date,to_date',
    'activity_data.item_move_id',
    'refueling_id',
    'divided_from',
    'machine_id,to_date',
    'company_id,last_update',
    'user_id,last_update',
  ],
  references: ['driver_id', 'coworkers', 'shifts', 'assignees', 'implements', 'land_areas', 'land_areas_groups'],
  helpers: {
    /** The crop that was sown. */
    crop() {
      const sown = this.inputs?.find(input => input.input_type === 'crop')?.input_id
      return sown ? EagriCrops.findOne(ownedWhere({ _id: sown }, true)) : undefined
    },
  },
  finders: {
    ...typeQuestions,

    /** Fields that are named by what is at hand. */
    getAllLandAreaIds(): string[] {
      return this.distinct('land_areas.land_area_id', ownedWhere()) as string[]
    },
    /** Hectares. */
    getCoveredArea: (entries: readonly { covered_area?: number | null | undefined }[] | null | undefined): number =>
      (entries ?? []).reduce((sum, { covered_area }) => sum + (Number(covered_area) || 0), 0),

    findByIdAndUser(id: string, userId: Person) {
      return this.findOne(companyWiseIdQuery(id, userId))
    },
    /** Herds that stood in their stalls at some time of the period. */
    findStallings(from: Date, to: Date) {
      const ofStalls = { $or: [{ activity_type: ActivityType.STALLING }, withInput(ActivityType.STALLING)] }
      const conditions = [overlapping(from, to), live, notPlanned, ofStalls]
      return this.find(asked(undefined, ...conditions), { sort: inOrder, fields: SCOUT })
    },

    findByDates(from: Date, to: Date, userId?: string, withoutFieldsToo = false) {
      const somewhere = !withoutFieldsToo && { land_areas: { $exists: true } }
      const query = asked(userId, live, confirmed, overlapping(from, to), somewhere)
      return this.find(query, { sort: inOrder, fields: BY_DATES })
    },
  },
})

/** The warehouses know an input's move by its id: two with one would share it, and one of them leave the stock as it is. */
function tellApart(draft: Pick<Activity, 'inputs'>): void {
  const known = new Set<string>()
  draft.inputs = draft.inputs?.map(input => {
    const id = known.has(input.id) ? newId() : input.id
    if (id) known.add(id)
    return id === input.id ? input : { ...input, id }
  })
}
Activities.before.insert.push(tellApart)
Activities.before.update.push(tellApart)
