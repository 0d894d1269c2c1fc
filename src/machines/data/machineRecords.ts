import { currentUser, getMachinesFromRoles } from '../../accounts/data/users.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import {
  collection,
  companyWiseIdQuery,
  type Doc,
  type DocumentOf,
  Failure,
  type Options,
  ownedWhere,
  securityQueryWrapper,
  type Selector,
  t,
} from '../../platform/data.ts'
import { thresholdsUnchangedSince, USUAL_THRESHOLD, withThresholds } from './bluetoothThresholds.ts'
import { notDeleted, ownedNotDeleted } from './ownership.ts'
import { type GuardSchema, MachinesSchema } from './schemas/machines.ts'
import { getRecordsTrackersQuery } from './trackerHistory.ts'

export { MachinesTypes, worksByDriving } from './tables/machinesTypes.ts'

type Guard = Doc<typeof GuardSchema>
type Bluetooth = NonNullable<Machine['bte']>

/**
 * The caller's machines that he is limited to by his roles; an empty condition when he isn't. What is kept with a machine
 * names it in a `field` of its own.
 */
export function allowedMachines(field = '_id'): Selector {
  const ids = getMachinesFromRoles(currentUser())
  return ids.length ? { [field]: { $in: ids } } : {}
}

/** What the caller may change of these machines: the farm's own that it still has, unless his roles name others. */
export const changeable = (ids: string | readonly string[]): Selector => ({
  $and: [ownedNotDeleted(ids), allowedMachines()],
})

const usualThresholds = { user_threshold: USUAL_THRESHOLD, implement_threshold: USUAL_THRESHOLD }

/** Inspections that fall on the local day of `date`. */
export const dueOn = (date: Date): Selector => ({
  inspection_due_date: { $gte: startOfDay(date), $lte: endOfDay(date) },
})

/** Everything of the farm whose work or place is recorded. Machines change only through the methods of `MachinesApi`. */
export const Machines = collection('Kelmora.Machines', MachinesSchema, {
  indexes: ['company_id', 'user_id', 'tracker_id'],
  finders: {
    createNew: () => ({ fuel_cons: [], m_implements: [], enable_activities: true }),
    createFuelCons: () => ({}),
    getRecordsTrackersQuery,
    findById(id: string) {
      return this.findOne(id)
    },
    findByIdAndUser(id: string, user: { _id: string } | undefined) {
      return this.findOne(companyWiseIdQuery(id, user?._id))
    },

    /** What pickers offer: the machines that the user's roles name, or all. By a list also those that were sold since. */
    getSelectOptions({ list }: { list?: readonly string[] | null | undefined } = {}, options: Options = {}) {
      const chosen = list ? { _id: { $in: [...list] } } : { ...notDeleted, ...allowedMachines() }
      return this.find(ownedWhere(chosen), { ...options, sort: { name: 1 } }).fetch()
    },

    getBTESettings(id: string, userId: string | undefined) {
      const { _id, tracker_id, bte } = this.findOne({ $and: [companyWiseIdQuery(id, userId), allowedMachines()] }) ?? {}
      return {
        ...(_id && { _id, tracker_id }),
        bte: { user_thresholds: {}, implement_thresholds: {}, ...(bte ?? usualThresholds) },
      }
    },
    /** Thresholds that are not sent stay; `before` says what the others were when somebody began to change them. */
    saveBTESettings(id: string, sent: Bluetooth, userId: string | undefined, before?: Bluetooth) {
      const theirs = { $and: [companyWiseIdQuery(id, userId), notDeleted, allowedMachines()] }
      const stored = this.findOne(theirs)?.bte ?? usualThresholds
      thresholdsUnchangedSince(id, stored, before, sent)
      return this.change(theirs, { $set: { bte: { ...withThresholds(stored, sent), last_update: new Date() } } })
    },

    updateOrder(id: string, order: number, user: { _id: string } | undefined) {
      return this.change(
        { $and: [companyWiseIdQuery(id, user?._id), notDeleted, allowedMachines()] },
        { $set: { order } },
      )
    },
    findByInspectionDueDate(date: Date, user: { _id: string }, options: Options = {}) {
      return this.find(securityQueryWrapper({ ...notDeleted, ...dueOn(date) }, user._id), options)
    },
    saveGuard(ids: readonly string[], guard: Guard, user: { _id: string } | undefined) {
      const theirs = { $and: [companyWiseIdQuery(ids, user?._id), notDeleted, allowedMachines()] }
      return this.change(theirs, { $set: { guard } }, { multi: true })
    },
  },
})

export type Machine = DocumentOf<typeof Machines>

/** For what is kept with a machine, such as its papers. */
export function mustBeChangeable(machine_id: string): void {
  if (!Machines.findOne(changeable(machine_id))) throw new Failure(404, 'common.notFound')
}

/** The name of a machine, or of the one with this id. Units report 0 for a machine that isn't the farm's. */
export function machineName(machine: { name?: string | undefined } | string | number | null | undefined): string {
  if (machine === 0) return t('machines.name.foreign')
  const found = typeof machine === 'object' ? machine : Machines.findOne(String(machine))
  return found?.name || t('machines.name.unknown')
}
