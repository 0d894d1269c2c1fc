import { season } from '../../core/data/schemas/defs.ts'
import type { FieldCrop, SentCrop } from '../../fields/data/fieldCrops.ts'
import { EDIT_CROPS, SEE_FIELDS } from '../../fields/data/permissions.ts'
import { CropPlace } from '../../fields/data/schemas/fieldCrops.ts'
import type { EditedCrop } from './edits.ts'
import type { OtherLand, PlannedLand } from './landOverTime.ts'
import { as, free, list, method, text } from '../../platform/data.ts'

/** For each of the crops why it was refused, in the server's words; null once it is done. */
type Refusals = (string | null)[]

/** How many crops go out at once: few enough for a weak signal, and a failure repeats little. */
export const PORTION = 50
const portion = list(free()).max(PORTION)

/** The crops of many fields at once. One that is refused doesn't stop the others. */
export const CropPlanApi = {
  save: method('Orvana_CropPlan_Save', { args: [portion], may: EDIT_CROPS, on: 'server', gives: as<Refusals>() }),
  /** Another crop after one that has grown there for years. */
  follow: method('Orvana_CropPlan_Follow', { args: [free<FollowingCrop>()], may: EDIT_CROPS, on: 'server' }),
  /** With what each of them was when it was ticked, one that a colleague has changed since stays. */
  remove: method('Orvana_CropPlan_Remove', {
    args: [list(text()).max(PORTION), list(free<Readonly<Record<string, unknown>>>()).max(PORTION).optional()],
    may: EDIT_CROPS,
    on: 'server',
    gives: as<Refusals>(),
  }),
  /** Takes a removal back. */
  putBack: method('Orvana_CropPlan_PutBack', {
    args: [list(text()).max(PORTION)],
    may: EDIT_CROPS,
    on: 'server',
    gives: as<Refusals>(),
  }),
  /** For each of them the first other crop that its field has at the same time. */
  findOverlays: method('Orvana_CropPlan_FindOverlays', {
    args: [list(CropPlace).max(20_000)],
    may: SEE_FIELDS,
    on: 'reader',
    gives: as<(FieldCrop | null)[]>(),
  }),
  /**
   * What grows on the fields in a season, a group's crop with each of them. What their land grew as another field, before or after it
   * was divided or joined, comes with that field.
   */
  ofSeason: method('Orvana_CropPlan_OfSeason', {
    args: [list(text()).max(20_000), season()],
    may: SEE_FIELDS,
    on: 'server',
    gives: as<{ fieldId: string; fieldCrop: FieldCrop; place?: PlannedLand }[]>(),
  }),
  /** What the land of the fields was before it was divided or joined, and what it is since. */
  getFormerLand: method('Orvana_CropPlan_GetFormerLand', {
    args: [list(text()).max(20_000)],
    may: SEE_FIELDS,
    on: 'reader',
    gives: as<OtherLand[]>(),
  }),
}

/** What a bulk edit says of a crop that is there; all else stays as it is stored by then. */
export type ChangedCrop = {
  _id: string
  said: EditedCrop
  valid_from?: Date | undefined
  /** Null for one that goes on growing. */
  valid_to?: Date | null | undefined
  /** What the said fields were when the crop was ticked. */
  before: Partial<FieldCrop>
}

/** A crop that takes the place of another from its first day on: that one ends before it, and keeps its past. */
export type FollowingCrop = SentCrop & { follows: string; valid_from: Date }

export type { SentCrop }
