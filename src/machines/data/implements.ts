/*
 * Offers the publications and methods by which implements are read, saved, deleted and put in
 * order. Changes to stored ones go through changeableImplements or updateOrder, so an id outside
 * these conditions matches nothing. Besides that, submit asks seesAllImplements before it creates
 * an implement, and changeOrder before it writes. A new chip has to pass mustBeOnNoOther first,
 * and its history is written in the same step.
 */
import { orderOfRows, placesOf } from '../../core/data/schemas/order.ts'
import { mergedChanges } from '../../definitions/data/attributeChanges.ts'
import {
  as,
  currentCaller,
  Failure,
  flag,
  free,
  type Input,
  method,
  ownedWhere,
  publication,
  record,
  t,
  text,
} from '../../platform/data.ts'
import { changeableImplements, defaultImplements, type MImplement, MImplements } from './implementRecords.ts'
import { seesAllImplements } from './roleLimits.ts'
import { notDeleted } from './ownership.ts'
import { SEE_MACHINES } from './permissions.ts'
import { Refusals } from './refusals.ts'
import { ImplementChange } from './schemas/implements.ts'
import { afterChange, deletion } from './trackerHistory.ts'

export { defaultImplements, type MImplement, MImplements, ScoutModes } from './implementRecords.ts'

export const MImplementsApi = {
  PUB: {
    ALL: publication('Orvana_MImplements_All', { args: [text().optional()], may: SEE_MACHINES }),
    ALL_LIST: publication('Orvana_MImplements_AllList', { may: [...SEE_MACHINES, 'user_roles.view'] }),
  },

  /** As with machines: null empties a field, an absent one stays, `before` says what they were. */
  submit: method('Orvana_MImplements_Submit', {
    args: [free<Input<typeof ImplementChange> & { before?: Partial<MImplement> }>()],
    may: 'machines.edit',
    refused: Refusals.save,
    run({ before, ...sent }) {
      // The argument is declared free, so it is this clean that brings it into the form of
      // ImplementChange. A sent user_id is taken out and not written.
      const { _id, user_id: _, tracker_id: chip, ...changes } = ImplementChange.clean(sent, { clearing: true })
      const stored = _id ? MImplements.findOne(changeableImplements(_id)) : undefined
      const given = stored ? mergedChanges(stored, before, changes) : changes
      // phones write the same address in small letters or in capitals
      const tracker_id = chip?.toUpperCase() ?? ''
      // The implement's own chip is left out of the check, or a save that keeps it would be
      // stopped by its own record.
      if (tracker_id && tracker_id !== stored?.tracker_id) mustBeOnNoOther(tracker_id)
      // An absent chip leaves tracker_id and its history as they are, while null is written as an
      // empty one. A sent "aa01" is stored as "AA01".
      const chips = chip === undefined ? {} : { tracker_id, tracker_history: afterChange(stored ?? {}, tracker_id) }
      // Refusals.save has to throw, as nothing else here keeps the run from reaching the insert.
      if (!_id && !seesAllImplements()) Refusals.save()
      if (!_id)
        return MImplements.insert({ ...given, ...chips, name: given.name!, activity_type: given.activity_type! })
      MImplements.change(changeableImplements(_id), { $set: { ...given, ...chips } })
      return _id
    },
  }),

  remove: method('Orvana_MImplements_Remove', {
    args: [record({ user_id: text().optional(), _id: text().optional() })],
    may: 'machines.edit',
    refused: Refusals.other,
    run({ _id }) {
      if (!_id) throw new Failure(404, 'common.notFound')
      // Read before the change, since deletion is given the implement as it stood.
      const implement = MImplements.findOne(changeableImplements(_id))
      MImplements.change(changeableImplements(_id), { $set: deletion(implement) })
    },
  }),

  /** Adds what the farm lacks of the basic set, and gives how many that were. */
  createDefaultSet: method('Orvana_MImplements_CreateDefaultSet', {
    args: [],
    may: 'machines.edit',
    refused: Refusals.save,
    run() {
      // Name and kind of work together make the key, so a renamed or deleted implement counts as
      // lacking and is added again. With five in the set and two of them there, three are inserted
      // and 3 is returned.
      const has = new Set(MImplements.find(ownedWhere(notDeleted)).map(had => `${had.name} ${had.activity_type}`))
      const missing = defaultImplements.filter(({ name, activity_type }) => !has.has(`${name} ${activity_type}`))
      for (const implement of missing) MImplements.insert(implement)
      return missing.length
    },
  }),

  changeOrder: method('Kelmora_MImplements_ChangeOrder', {
    args: [orderOfRows],
    clean: true,
    may: 'machines_guarding.edit',
    refused: Refusals.save,
    run(rows) {
      // Asked before the loop, so that a refused caller changes no row; after that the rows are
      // written one by one.
      if (!seesAllImplements()) Refusals.save()
      for (const [_id, order] of placesOf(rows)) MImplements.updateOrder(_id, order, currentCaller().user)
    },
  }),

  /** `not_use_role` is for whoever must name an implement without seeing the machines' pages. */
  getAllImplements: method('Kelmora_MImplements_GetAllImplements', {
    args: [record({ all: flag().optional(), not_use_role: flag().optional() }).open().optional()],
    may: 'signedIn',
    refused: Refusals.other,
    on: 'server',
    gives: as<MImplement[]>(),
  }),
}

/** Of two implements with one chip nobody could tell which was at work. */
function mustBeOnNoOther(tracker_id: string): void {
  // Deleted implements are passed over, so they don't hold their chip back from another.
  const other = MImplements.findOne(ownedWhere({ tracker_id, ...notDeleted }))
  if (other) throw new Failure('machines.chip.onOther', t('machines.chip.onOther', { name: other.name }))
}
