/*
 * Defines the stored fertilisers, the form for a farm's own ones, and the methods that write and
 * read them. The form bounds its contents, while the collection leaves nearly every field optional
 * and stays open to further ones, so that register entries fit too. A submitted form is merged
 * with the stored entry if there is one, has its name checked, and is then saved with the derived
 * fields added. Reading, for a select field or by id, passes through `offered`, which yields the
 * selector.
 */
import { sortedInCzech } from '../../../core/data/czech.ts'
import {
  anything,
  collection,
  date,
  type Doc,
  edited,
  flag,
  free,
  method,
  number,
  publication,
  record,
  text,
  withoutMarks,
} from '../../../platform/data.ts'
import { Units } from '../../../core/data/units.ts'
import {
  codeOf,
  EntryRefusals,
  nameMustFit,
  offered,
  removal,
  save,
  selectOptions,
  SOMETHING,
  beforeField,
  mustFind,
  ownEntry,
} from './entries.ts'

/** Contents in per cent of the mass. */
const contents = (share = number) => ({
  CH_N: share().label('N'),
  CH_P: share().label('P'),
  CH_K: share().label('K'),
  CH_MG: share().label('Mg'),
  CH_CA: share().label('Ca'),
  CH_S: share().label('S'),
  CH_C: share().label('C'),
})
/**
 * Passed to `contents` as a function, so that each nutrient gets a schema of its own to put its
 * label on. Without it `contents` falls back to a plain number, so stored entries aren't held to 0
 * to 100.
 */
const percent = () => number().min(0).max(100)

/** The form of a farm's own fertiliser. */
export const UserFertilizersSchema = record({
  _id: text().optional(),
  NAZ: text().pattern(SOMETHING).label('eagri.codeLists.fertilizer.name'),
  TYP_MJ: text()
    .allowed(Units.UNIT_TYPES.map(({ value }) => value))
    .label('eagri.codeLists.fertilizer.unitType'),
  ...contents(percent),
  dry_substance: percent().label('eagri.codeLists.fertilizer.drySubstance'),
  organic_substance: percent().label('eagri.codeLists.fertilizer.organicSubstance'),
  created: date(),
  last_update: date(),
  NS: record({ KOEF: percent().optional().label('eagri.codeLists.fertilizer.nitrogenEffect') }).optional(),
})

/**
 * Spreading the fields of the partial record makes the nutrients optional here, though the form's
 * schema doesn't mark them so.
 */
const FertilizerSchema = record({
  _id: text().optional(),
  /** The register's id; a farm's own fertilisers have none. */
  ID: text().optional(),
  NAZ: text(),
  VYR: text().optional(),
  ZAD: text().optional(),
  NAZ_na: text().optional(),
  VYR_na: text().optional(),
  ZAD_na: text().optional(),
  MD: text().optional(),
  KAT_N: text().optional(),
  TYP_MJ: text().optional(),
  ...record(contents()).partial().fields,
  /** Kilograms in a litre. */
  KOEFPREP: number().optional(),
  dry_substance: number().optional(),
  organic_substance: number().optional(),
  /** How much of the nitrogen counts in the first year. */
  NS: free<{ KOEF?: number | null }>().default(null),
  VYHLASKA: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  created: date().optional(),
  /** Since when the farm chooses it no more. */
  archived: date().optional(),
  last_update: date().optional(),
  /** From the short list that stands in for the register: the state doesn't know it by this id. */
  is_sample: flag().optional(),
}).open()

export type Fertilizer = Doc<typeof FertilizerSchema> & { _id: string }

export const EagriFertilizersNitro = collection('Kelmora.EagriFertilizersNitro', FertilizerSchema, {
  indexes: ['user_id', 'company_id', 'MD'],
  finders: {
    PUB: {
      ALL: publication('Orvana_EagriFertilizersNitro_All', { may: 'signedIn' }),
      ALL_HS: publication('Orvana_EagriFertilizersNitro_AllHs', { may: 'signedIn' }),
      USERS_ALL: publication('Orvana_EagriFertilizersNitro_UsersAll', { may: 'signedIn' }),
    },

    // Works through `this`, so it has to be called on the collection. Without an argument it acts
    // as with an undefined list.
    getSelectOptions({ list }: { list?: readonly string[] | null | undefined } = {}): Fertilizer[] {
      return sortedInCzech(this.find(offered(list)).fetch(), fertilizer => fertilizer.NAZ)
    },
  },
})

/** An older list of names alone. */
export const EagriFertilizers = collection(
  'Kelmora.EagriFertilizers',
  record({ _id: text().optional(), naz: anything<string>().optional() }).open(),
)

/**
 * The arguments for submitting leave out `created` and `last_update`, because `run` takes both
 * from its own clock and not from the sender.
 */
export const EagriFertilizersNitroApi = {
  createTypeId: codeOf,

  createOrUpdateUserFertilizer: method('Orvana_UserFertilizers_Submit', {
    args: [UserFertilizersSchema.omit('created', 'last_update').extend({ before: beforeField() })],
    may: 'enumerations.edit',
    refused: EntryRefusals.product,
    // Without an `_id` the entry is taken as sent; with one, `edited` combines it with the stored
    // entry and the state that editing began from. `NS: undefined` stands before the spread so
    // that the key is there even if the form left it out, while a sent value overrides it. A
    // missing `NS` is then stored as null. `created` is set for a new entry only.
    run({ _id, before: began, ...sent }): void {
      const stored = _id ? mustFind(EagriFertilizersNitro, ownEntry(_id)) : undefined
      const { NS, ...given } = stored ? edited(stored, { NS: undefined, ...sent }, began) : sent
      nameMustFit('NAZ', given.NAZ, stored?.NAZ)
      const fertilizer = { ...given, NAZ_na: withoutMarks(given.NAZ), NS: NS ?? null, last_update: new Date() }
      save(EagriFertilizersNitro, _id, _id ? fertilizer : { ...fertilizer, created: new Date() })
    },
  }),

  removeUserFertilizer: removal('Orvana_UserFertilizers_Remove', EagriFertilizersNitro),

  findById: method('Orvana_UserFertilizers_FindById', {
    args: [UserFertilizersSchema.pick('_id')],
    may: 'signedIn',
    refused: EntryRefusals.remove,
    // An empty or missing id gives undefined without a query.
    run: ({ _id }): Fertilizer | undefined => (_id ? EagriFertilizersNitro.findOne(offered([_id])) : undefined),
  }),

  getSelectOptions: selectOptions('Orvana_UserFertilizers_GetSelectOptions'),
}
