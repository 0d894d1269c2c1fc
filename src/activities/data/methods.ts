import { chosen } from '../../core/data/schemas/defs.ts'
import { Units } from '../../core/data/units.ts'
import { idOrIds } from '../../fields/data/ids.ts'
import { anything, as, flag, free, list, method, number, record, text, unchangedSince } from '../../platform/data.ts'
import { Activities, type Activity, type ActivityDraft } from './activityRecords.ts'
import { archive, remove } from './archiving.ts'
import type { Work } from './bothChanged.ts'
import { mustBeOpen } from './carriedOut.ts'
import { changeType } from './changingType.ts'
import { mustBeAsSeen } from './confirming.ts'
import { type SavedWork, saveWithNext } from './dividedWork.ts'
import { withoutRepeated } from './joinedInputs.ts'
import { EDIT_ACTIVITIES } from './rights.ts'
import { type ActivityEdits, allWritable, mustHaveLand, writable } from './saving.ts'
import { ActivityInputsSchema, store_filled_in } from './schemas/inputs.ts'
import { consumed } from './schemas/works.ts'
import { unbooked } from './unchangedByOthers.ts'

const writing = { may: EDIT_ACTIVITIES } as const
const onServer = { ...writing, on: 'server' } as const

export const listed = (ids: string | readonly string[]): readonly string[] => (typeof ids === 'string' ? [ids] : ids)

const [L_BULK_EVERY, L_BULK_ALL] = ['L_BULK_EVERY', 'L_BULK_ALL']
const FUEL_UNITS = [...Units.LIQUID_LITER.map(unit => unit.value), L_BULK_EVERY, L_BULK_ALL]
/** How fuel is entered for many records is no unit that a record could be in. */
const storedUnit = (unit: string) => (unit === L_BULK_EVERY || unit === L_BULK_ALL ? Units.L.value : unit)
const unit = () => text().allowed(FUEL_UNITS)

const isPair = (pair: readonly unknown[]) =>
  (Array.isArray(pair) && typeof pair[0] === 'string' && typeof pair[1] === 'number') || 'common.badArguments'

export interface Fuelling {
  _id?: string | null | undefined
  /** Null takes the amount out. */
  consumed?: number | null | undefined
  unit?: string | null | undefined
  store_item_id?: string | null | undefined
  store_filled_in?: boolean | undefined
  /** What was told of it when the change was begun. */
  before?: (Pick<Fuelling, 'consumed' | 'unit' | 'store_item_id' | 'store_filled_in'> & { done?: boolean }) | undefined
  proposals?: readonly string[] | undefined
}

function setFuel({ _id, consumed, unit, store_item_id, store_filled_in, before, proposals }: Fuelling): void {
  if (!_id) return
  const work = writable(_id, proposals)
  const { fuel } = work
  const { done, ...known } = before ?? {}
  mustBeOpen(work, { done })
  const seen = unbooked(known, fuel) as Fuelling['before']
  unchangedSince({ ...fuel, _id }, seen, { consumed, unit, store_item_id })
  const amount = consumed !== undefined && { 'fuel.consumed': consumed, ...(unit && { 'fuel.unit': storedUnit(unit) }) }
  const store = store_item_id && { 'fuel.store_item_id': store_item_id, 'fuel.store_filled_in': store_filled_in }
  Activities.change(_id, { $set: { ...amount, ...store, last_update: new Date() } })
}

export interface MergePreview {
  merged: Activity
  /** Litres that a machine gains or loses, as the new record has one machine. */
  movedLitres: { machine: string; litres: number }[]
  /** What a person gains or loses, as a machine's proposals have been driven by those of the whole. */
  movedMinutes: { person: string; minutes: number }[]
}

/** Which of the works were chosen as proposals: what a colleague has made of these since is left as it is. */
const proposals = () => list(text()).max(1000).optional()
/** Which of them were plans then: one that somebody has carried out since is work, and not meant either. */
const plans = proposals
/** What stood in them then, by their ids: it goes with them, and what a colleague has written since is not meant. */
const seen = () => free<Record<string, Work>>(Infinity).optional()
/** As pairs. */
const hectaresByFields = () => list(anything<readonly [string, number]>().check(isPair)).max(2000).optional()

const newType = { activityType: text(), secondaryType: anything<number | string>().optional() }
const typeChange = { ...newType, proposals: proposals() }
const fuelChange = { consumed: consumed().optional(), unit: unit().optional(), store_item_id: text().optional() }
/** The kind of tilling comes out of a select, as text. */
const kindOf = (secondary: number | string | undefined) => (secondary ? Number(secondary) : undefined)
export type TypeChange = ReturnType<typeof changeType>

export const writingMethods = {
  /**
   * Saves a new record when it has no id; of a stored one the changed fields are enough, with what they were `before`.
   * Gives the record as it is stored now, for a form in which somebody has gone on writing.
   */
  submitActivity: method('Kelmora_Activities_SubmitActivity', {
    args: [free<ActivityEdits>(Infinity)],
    ...writing,
    run: (activity): SavedWork => saveWithNext(activity),
  }),

  /** Lays a part over a stored record, which may get another type or other fuel too: bulk changes, and single cells of the table. */
  updateActivity: method('Kelmora_Activities_UpdateActivity', {
    args: [
      record({
        id: text(),
        torso: free<ActivityDraft>(Infinity),
        type: record(newType).optional(),
        fuel: record(fuelChange).optional(),
        /** What stood in the changed fields, or in parts of them, when the change was begun. */
        before: free<Record<string, unknown>>(Infinity).optional(),
        land_areas: hectaresByFields(),
        replaceInputs: flag().optional(),
        /** This record's share of amounts that were entered for several. */
        ratio: number().min(0).optional(),
        proposals: proposals(),
      }),
    ],
    ...onServer,
    gives: as<void>(),
  }),

  changeActivityType: method('Kelmora_Activities_ChangeActivityType', {
    args: [
      record({
        id: text(),
        ...typeChange,
        /** What it was when somebody began to choose. */
        before: record({ activity_type: text(), done: flag().optional() }).optional(),
      }),
    ],
    ...writing,
    run: ({ id, activityType, secondaryType, proposals, before }): TypeChange =>
      changeType(id, activityType, kindOf(secondaryType), proposals, before),
  }),

  changeActivitiesType: method('Kelmora_Activities_ChangeActivitiesType', {
    args: [record({ ids: chosen(), ...typeChange })],
    ...writing,
    run: ({ ids, activityType, secondaryType, proposals }): TypeChange[] =>
      [...new Set(ids)].map(id => changeType(id, activityType, kindOf(secondaryType), proposals)),
  }),

  updateInputs: method('Kelmora_Activities_UpdateInputs', {
    args: [record({ ids: chosen(), inputs: ActivityInputsSchema, replaceInputs: flag().optional() })],
    clean: true,
    ...writing,
    run({ ids, inputs: given, replaceInputs }): void {
      const inputs = given.map(({ item_move_id: _, added: __, ...input }) => input)
      for (const work of allWritable(ids)) {
        const kept = replaceInputs ? [] : withoutRepeated(work.inputs ?? [], inputs)
        const changed = { inputs: [...kept, ...inputs] }
        mustHaveLand({ ...work, ...changed })
        Activities.change(work._id, { $set: changed })
      }
    },
  }),

  /** Answers how many there were: those that somebody has deleted or confirmed meanwhile are left out. */
  archiveActivity: method('Kelmora_Activities_ArchiveActivity', {
    args: [
      record({
        id: idOrIds(),
        returnFromArchive: flag().optional(),
        /** What the caller was told would be lost, as a refusal has named it. */
        known: text().optional(),
        proposals: proposals(),
        plans: plans(),
        before: seen(),
      }),
    ],
    ...writing,
    run: ({ id, returnFromArchive, known, proposals }): number =>
      archive(listed(id), !!returnFromArchive, known, proposals),
  }),

  removeActivity: method('Kelmora_Activities_RemoveActivity', {
    args: [record({ id: idOrIds(), proposals: proposals(), plans: plans(), before: seen() })],
    ...writing,
    run: ({ id, proposals }): void => remove(listed(id), proposals),
  }),

  changePrivateTrack: method('Kelmora_Activities_ChangePrivateTrack', {
    args: [record({ _id: text() })],
    ...writing,
    run({ _id }): void {
      Activities.change(_id, { $set: { private_track: !writable(_id).private_track } })
    },
  }),

  changeUserConfirmation: method('Kelmora_Activities_ChangeUserConfirmation', {
    args: [
      record({
        ids: idOrIds(),
        value: flag().optional(),
        /** What somebody saw of the one work that he confirms. */
        before: free<Work>(Infinity).optional(),
      }),
    ],
    ...writing,
    run({ ids, value, before }): void {
      for (const work of allWritable(listed(ids))) {
        if (before) mustBeAsSeen(work, before)
        Activities.change(work._id, { $set: { user_confirmed: value ?? !work.user_confirmed } })
      }
    },
  }),

  mergeActivities: method('Kelmora_Activities_MergeActivities', {
    args: [record({ ids: chosen(), proposals: proposals() })],
    ...onServer,
    gives: as<void>(),
  }),
  /** The record that merging would make. Fails as merging would, and changes nothing. */
  previewMerge: method('Orvana_Activities_PreviewMerge', {
    args: [record({ ids: chosen(), proposals: proposals() })],
    ...onServer,
    gives: as<MergePreview>(),
  }),

  submitActivityFuel: method('Kelmora_Activities_SubmitFuel', {
    args: [
      record({
        _id: text().optional(),
        ...fuelChange,
        store_filled_in,
        before: free<NonNullable<Fuelling['before']>>().optional(),
        proposals: proposals(),
      }),
    ],
    ...writing,
    run: (fuelling: Fuelling): void => setFuel(fuelling),
  }),

  submitActivitiesFuel: method('Kelmora_Activities_SubmitActivitiesFuel', {
    args: [record({ ids: chosen(), consumed: consumed(), unit: unit() })],
    ...writing,
    run: ({ ids, consumed, unit }): void => new Set(ids).forEach(_id => setFuel({ _id, consumed, unit })),
  }),

  /** Shares litres among records by their hectares, or gives each the same. */
  submitActivitiesFuelAreaRelative: method('Kelmora_Activities_SubmitActivitiesFuelAreaRelative', {
    args: [record({ ids: chosen(), consumed: consumed(), unit: unit() })],
    ...onServer,
    gives: as<void>(),
  }),

  getActivitiesFuelAreaRelativeConsumptions: method('Kelmora_Activities_GetActivitiesFuelAreaRelativeConsumptions', {
    args: [
      record({
        ids: chosen(),
        consumed: number(),
        km: flag().optional(),
        /** What the works are about to have. */
        land_areas: hectaresByFields(),
        proposals: proposals(),
      }),
    ],
    ...onServer,
    gives: as<Record<string, number>>(),
  }),
}
