/*
 * Keeps the inventory of GPS units and the methods by which it is looked after. Registering,
 * editing and removing run right here; the search, the last report of a unit and the paged list
 * are declared with `on: 'server'` and carry no `run`. Removing deletes nothing: it writes a date,
 * and the list then leaves out units that have one. The SIM codes come in through the same form as
 * the rest, but the list takes them out of what it gives.
 */
import {
  as,
  collection,
  currentCaller,
  type Doc,
  type DocumentOf,
  Failure,
  flag,
  method,
  publication,
  record,
  t,
  text,
  userIsInGroup,
} from '../../platform/data.ts'
import { pageOf, pageRequest } from './pages.ts'
import { Refusals } from './refusals.ts'
import { TrackerDevicesSchema } from './schemas/trackerDevices.ts'

/** The SIM cards' codes are written, and read by nobody who asks from outside. */
const CODES = ['sim_pin1', 'sim_pin2', 'sim_puk1', 'sim_puk2'] as const

const InventoryRequest = record({ _id: text().optional(), showArchived: flag().optional(), ...pageRequest() })

/** The service's inventory of GPS units. */
export const TrackerDevices = collection('Orvana.TrackerDevices', TrackerDevicesSchema, {
  indexes: ['tracker_id'],
  hidden: CODES,
  finders: {
    // Only builds the object; nothing is stored by calling it.
    createNew: (tracker_id: string) => ({
      tracker_id,
      created: new Date(),
      last_update: new Date(),
      type: 'machine' as const,
    }),
    getTrackers({ _id, showArchived, ...page }: Doc<typeof InventoryRequest>) {
      // In Mongo's query language null also matches a field that is missing, so units never
      // archived or removed are found. `showArchived` lifts both conditions at once: removed units
      // come back together with the archived ones.
      const chosen = { ...(_id && { _id }), ...(!showArchived && { archived: null, removed: null }) }
      // Becomes { sim_pin1: 0, sim_pin2: 0, ... }: a zero leaves that field out and keeps the
      // others.
      const fields = Object.fromEntries(CODES.map(code => [code, 0 as const]))
      const found = this.find(chosen, { ...pageOf(page, Object.keys(TrackerDevicesSchema.fields)), fields })
      return { items: found.fetch(), totalItems: found.count() }
    },
  },
})
export type TrackerDevice = DocumentOf<typeof TrackerDevices>

const isStaff = (): boolean => userIsInGroup('admins', 'sales')

export const TrackerDevicesApi = {
  PUB: { ALL: publication('Orvana_TrackerDevices_All', { may: isStaff }) },

  createOrUpdateDevice: method('Orvana_TrackerDevices_SubmitDevice', {
    args: [
      TrackerDevicesSchema.pick(
        '_id',
        'tracker_id',
        'type',
        'note',
        'manufacturer_id',
        'ready_to_ship',
        'gsm_bitrate',
        'fw_version',
        'sim_phone_number',
        'sim_internal_number',
        'sim_activation_date',
        'sim_pin1',
        'sim_pin2',
        'sim_puk1',
        'sim_puk2',
        'orvana_protocol_version',
      ),
    ],
    may: isStaff,
    refused: Refusals.staff,
    run({ _id, tracker_id, ...given }) {
      if (_id) {
        // whatever is sent: a unit keeps the id that it reports by
        TrackerDevices.change(_id, { $set: given })
        return
      }
      // No condition on `removed` or `archived` here: the id of a unit that was taken out of the
      // inventory still counts as registered.
      if (TrackerDevices.findOne({ tracker_id }))
        throw new Failure('registered.method', t('this_tracker_device_already_registered'))
      const { userId, user } = currentCaller()
      // `created` and `last_update` are missing from the form's fields too; the schema's onInsert
      // and onSave fill them in.
      TrackerDevices.insert({ ...given, tracker_id, user_id: userId, company_id: user?.companyId })
    },
  }),

  removeDevice: method('Orvana_TrackerDevices_RemoveDevice', {
    args: [record({ user_id: text().optional(), _id: text().optional() })],
    may: () => userIsInGroup('admins'),
    refused: Refusals.other,
    run({ _id }) {
      // The `user_id` that is sent isn't read. The caller's own goes into the selector, so an
      // admin reaches just the units he registered himself.
      const mine = { _id, user_id: currentCaller().userId }
      // The record stays and keeps its id taken. Without an `_id` nothing is done.
      if (_id) TrackerDevices.change(mine, { $set: { removed: new Date() } })
    },
  }),

  searchTrackerDevices: method('Orvana_TrackerDevices_SearchTrackerDevice', {
    args: [record({ search: text().max(100).optional() }).open()],
    may: 'signedIn',
    refused: Refusals.search,
    on: 'server',
    gives: as<{ results: { _id: string; tracker_id: string }[] }>(),
  }),

  /** When a unit of the farm was last heard, also while it is in no machine yet. */
  lastHeard: method('Orvana_TrackerDevices_LastHeard', {
    args: [text().max(100)],
    may: 'machines.view',
    on: 'server',
    gives: as<Date | undefined>(),
  }),

  getTrackers: method('Orvana_Machines_TrackerDevices', {
    args: [InventoryRequest],
    clean: true,
    may: isStaff,
    refused: Refusals.staff,
    on: 'server',
    gives: as<ReturnType<typeof TrackerDevices.getTrackers>>(),
  }),
}
