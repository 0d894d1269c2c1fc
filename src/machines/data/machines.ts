/*
 * Declares what clients may ask of the farm's machines and carries out the changes to them. A call
 * first has to pass the right named in `may` and the shapes in `args`. The `run` of a save then
 * reads the stored machine through `changeable`, compares what was sent with it and with `before`,
 * and checks the driver, implements, unit and pairing key. Only after these checks does it write,
 * through the same selector, so a failed check leaves the machine as it was. The helpers at the
 * end serve `submitMachine`, which alone changes the unit and keeps its history in step.
 */
import { orderOfRows, placesOf } from '../../core/data/schemas/order.ts'
import { mergedChanges } from '../../definitions/data/attributeChanges.ts'
import {
  as,
  currentCaller,
  type Doc,
  Failure,
  flag,
  free,
  type Input,
  list,
  method,
  ownedWhere,
  publication,
  record,
  t,
  text,
  unchangedSince,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { allowedMachines, changeable, type Machine, Machines } from './machineRecords.ts'
import { mustBeOurs } from './machineCompany.ts'
import { seesAllMachines } from './roleLimits.ts'
import { notDeleted } from './ownership.ts'
import { SEE_MACHINES } from './permissions.ts'
import { Refusals } from './refusals.ts'
import { BluetoothSchema, GuardChange, MachineChange, MachineCosts } from './schemas/machines.ts'
import { afterChange, type Carrier, deletion } from './trackerHistory.ts'
import { mustHoldTracker, TrackersAssignments, unitOf } from './trackersAssignments.ts'

export { type Machine, machineName, Machines, MachinesTypes, worksByDriving } from './machineRecords.ts'

const editing = { may: 'machines.edit', refused: Refusals.save } as const
/**
 * Shared by the bulk guard and by the reordering of rows, so another right put here changes who
 * may do either.
 */
const guarding = { may: 'machines_guarding.edit', refused: Refusals.save } as const
/**
 * The id is optional so that a call without one reaches `run`, which answers it with 404.
 */
const onlyId = record({ _id: text().optional() })

/**
 * The right in `may` says nothing of which machines are meant. Each write therefore narrows its
 * selector again to the farm's machines and to those that the caller's roles name.
 */
export const MachinesApi = {
  PUB: {
    /** One machine, or all that the farm has. */
    ALL: publication('Orvana_Machines_All', { args: [text().optional()], may: SEE_MACHINES }),
    ALL_LIST: publication('Orvana_Machines_AllList', { may: [...SEE_MACHINES, 'user_roles.view'] }),
  },

  /**
   * Changes the fields that are sent: null empties one, and what is absent stays. `before` says what they were when
   * somebody began to change them.
   */
  submitMachine: method('Kelmora_Machines_SubmitMachine', {
    args: [MachineChange.extend({ before: free<Partial<Machine>>().optional() })],
    ...editing,
    run({ _id, user_id: _, guard, before, ...typed }) {
      // Must come before the comparisons with `stored`: they go by exact text, so a unit typed in
      // another way would pass for a new one.
      const given = typed.tracker_id ? { ...typed, tracker_id: knownUnit(typed.tracker_id) } : typed
      // Without the guarding right a sent guard is dropped silently and the other fields are still
      // saved. Null counts as sent, so it can empty the guard.
      const sent = { ...given, ...(guard !== undefined && mayGuard() && { guard }) }
      const stored = _id ? Machines.findOne(changeable(_id)) : undefined
      const change = stored ? mergedChanges(stored, before, sent) : sent
      mustBeOurs(given, stored)
      const { tracker_id } = given
      mustHoldTracker(tracker_id, stored?.tracker_id)
      // `mustBeInNoOther` doesn't leave out the machine being saved. Asked about an unchanged unit
      // it would find this very machine and refuse the save.
      if (tracker_id && tracker_id !== stored?.tracker_id) mustBeInNoOther(tracker_id)
      const { refueling_machine_pairing_key: key } = given
      if (key && key !== stored?.refueling_machine_pairing_key) mustBeNoOthersKey(key, _id)
      // An absent unit leaves the history alone, while null goes on as an empty text and is
      // entered as taking the unit out.
      const units = tracker_id === undefined ? {} : { tracker_history: historyWith(stored ?? {}, tracker_id ?? '') }
      if (!_id && !seesAllMachines()) Refusals.save()
      // Later spreads win, so the empty lists are only a start. The name is certain here because
      // `MachineChange` requires it when there is no `_id`.
      if (!_id) return Machines.insert({ fuel_cons: [], m_implements: [], ...change, ...units, name: given.name! })
      Machines.change(changeable(_id), { $set: { ...change, ...units } })
      return _id
    },
  }),

  updateAdditionalInfoMachine: method('Kelmora_Machines_UpdateAdditionalInfoMachine', {
    args: [free<Input<typeof MachineCosts> & { before?: Partial<Machine> }>()],
    ...editing,
    run({ before, ...given }) {
      const { _id, ...costs } = MachineCosts.clean(given, { clearing: true })
      if (!_id) throw new Failure(404, 'common.notFound')
      const stored = Machines.findOne(changeable(_id))
      if (stored) unchangedSince(stored, before, costs)
      // Only implements new to the machine are looked up. If A is stored and A and B are sent, A
      // passes even when it was removed since, and B must be found.
      mustBeOurs(costs, stored)
      Machines.change(changeable(_id), { $set: costs })
      return _id
    },
  }),

  submitBulkGuard: method('Kelmora_Machines_SubmitBulkGuard', {
    args: [record({ ids: list(text()), guard: GuardChange })],
    ...guarding,
    run({ ids, guard }) {
      // The whole guard of each machine is replaced, not merged. With no ids nothing is written
      // and the call still succeeds.
      if (ids.length) Machines.saveGuard(ids, guard, currentCaller().user)
    },
  }),

  changeOrder: method('Kelmora_Machines_ChangeOrder', {
    args: [orderOfRows],
    clean: true,
    ...guarding,
    run(rows) {
      if (!seesAllMachines()) Refusals.save()
      for (const [_id, order] of placesOf(rows)) Machines.updateOrder(_id, order, currentCaller().user)
    },
  }),

  removeMachine: method('Kelmora_Machines_RemoveMachine', {
    args: [onlyId],
    clean: true,
    may: 'machines.edit',
    refused: Refusals.other,
    run({ _id }) {
      if (!_id) throw new Failure(404, 'common.notFound')
      // Read before the write because `deletion` builds the fields to set from the stored machine.
      // The record itself stays in the collection.
      const machine = Machines.findOne(changeable(_id))
      Machines.change(changeable(_id), { $set: deletion(machine) })
    },
  }),

  getAllMachines: method('Kelmora_Machines_GetAllMachines', {
    // past work was done by machines that were `removed` since
    args: [record({ all: flag().optional(), removed: flag().optional() }).open().optional()],
    may: 'machines.view',
    refused: Refusals.other,
    on: 'server',
    gives: as<Machine[]>(),
  }),

  getSelectOptions: method('Kelmora_Machines_GetSelectOptions', {
    args: [record({ list: list(text()).optional() }).optional()],
    clean: true,
    may: SEE_MACHINES,
    on: 'server',
    gives: as<Machine[]>(),
  }),

  getBTESettings: method('Orvana_Machines_GetBTESettings', {
    args: [record({ _id: text() })],
    clean: true,
    may: 'machines.view',
    on: 'server',
    gives: as<BluetoothSettings>(),
  }),

  saveBTESettings: method('Orvana_Machines_SaveBTESettings', {
    args: [
      record({ _id: text(), tracker_id: text().optional(), bte: BluetoothSchema, before: BluetoothSchema.optional() }),
    ],
    clean: true,
    ...editing,
    run: ({ _id, bte, before }) => void Machines.saveBTESettings(_id, bte, currentCaller().userId, before),
  }),
}

/**
 * When no machine matches, the finder `getBTESettings` leaves out `_id` and `tracker_id` but still
 * gives `bte` with the usual thresholds. That `bte` is there doesn't show that the machine exists.
 */
export type BluetoothSettings = { _id?: string; tracker_id?: string; bte: Doc<typeof BluetoothSchema> }

/**
 * Looks for the typed unit among those assigned and those that the farm's remaining machines name.
 * If `unitOf` gives nothing, the typed text is kept and left to `mustHoldTracker` to judge.
 */
function knownUnit(typed: string): string {
  const held = TrackersAssignments.getAssignedTrackersOptions().map(({ value }) => value)
  const named = Machines.find(ownedWhere(notDeleted), { fields: { tracker_id: 1 } }).map(machine => machine.tracker_id)
  return unitOf([...held, ...named], typed) ?? typed
}

/** A unit that reported before anybody said which machine it is in has been in this one all the time. */
function historyWith(machine: Carrier, unit: string) {
  const isFirst = !machine.tracker_id && !machine.tracker_history?.length
  // Removed machines count too, as `notDeleted` isn't asked for. If A was ever in the history of
  // another machine, it starts here now; if no history names it, it starts at `new Date(0)`, the
  // beginning of 1970.
  const waited = isFirst && !!unit && !Machines.findOne(ownedWhere({ 'tracker_history.tracker_id': unit }))
  return afterChange(machine, unit, new Date(), waited ? new Date(0) : undefined)
}

/** In two machines at once a unit would tell the same drive of both. */
function mustBeInNoOther(tracker_id: string): void {
  const other = Machines.findOne(ownedWhere({ tracker_id, ...notDeleted }))
  if (other) throw new Failure('machines.tracker.inOther', t('machines.tracker.inOther', { name: other.name }))
}

/** Two machines of one key would leave it to chance which of them has burnt the diesel. */
export function mustBeNoOthersKey(refueling_machine_pairing_key: string, _id = ''): void {
  // The machine's own id is left out, so it may keep its key. Removed machines don't count, which
  // frees their keys for others.
  const other = Machines.findOne({
    $and: [ownedWhere({ refueling_machine_pairing_key, _id: { $ne: _id }, ...notDeleted }), allowedMachines()],
  })
  if (other) throw new Failure('machines.fuelKeyInOther', t('machines.fuelKeyInOther', { name: other.name }))
}

/**
 * Asked anew on each call, since the answer depends on the caller. `submitMachine` itself demands
 * only `machines.edit`.
 */
const mayGuard = () => userIsInRoleOrIsCompanyAdmin('machines_guarding.edit')
