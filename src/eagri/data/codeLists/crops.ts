import {
  anything,
  as,
  collection,
  date,
  type Doc,
  edited,
  latinise,
  list,
  method,
  publication,
  record,
  t,
  text,
  withoutMarks,
} from '../../../platform/data.ts'
import { inCzech } from '../../../core/data/czech.ts'
import {
  codeOf,
  EntryRefusals,
  nameMustFit,
  offered,
  refusedAt,
  removal,
  save,
  selectOptions,
  SOMETHING,
  beforeField,
  mustFind,
  ownEntry,
} from './entries.ts'

const CropSchema = record({
  _id: text().optional(),
  'lpi:ID': text(),
  'lpi:NAZEV': text().optional(),
  'lpi:NAZEV_na': text().optional(),
  'lpi:IDSKUPPLODIN': text().default(''),
  // kilograms of nitrogen a hectare; the register gives numbers, and null where there is no limit
  'lpi:LIMITN': anything<number>().default(null),
  'lpi:LIMITN2012': anything<number>().default(null),
  'lpi:PLATNOSTOD': text().default(null),
  'lpi:PLATNOSTDO': text().default(null),
  'lpi:DATZMENY': text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  created: date().optional(),
  /** Since when the farm chooses it no more. */
  archived: date().optional(),
  last_update: date().optional(),
}).open()

/** The form of a farm's own crop. */
export const UserCropsSchema = record({
  _id: text().optional(),
  NAZEV: text().pattern(SOMETHING).label('eagri.codeLists.cropName'),
  IDSKUPPLODIN: text().label('eagri.codeLists.cropGroup'),
  created: date(),
  last_update: date(),
})

export type Crop = Doc<typeof CropSchema> & { _id: string; NAZEV?: string }

/** Stands for "no crop", and leads every list. */
const NO_CROP = '0'

function inOptionOrder(one: Crop, other: Crop): number {
  if (one._id === NO_CROP || other._id === NO_CROP) return one._id === NO_CROP ? -1 : 1
  return inCzech(one['lpi:NAZEV'], other['lpi:NAZEV']) || inCzech(one.NAZEV, other.NAZEV)
}

export const EagriCrops = collection('Kelmora.EagriCrops', CropSchema, {
  indexes: ['user_id', 'company_id'],
  finders: {
    PUB: {
      /** All crops, or one. */
      ALL: publication('Orvana_EagriCrop_All', { args: [text().optional()], may: 'signedIn' }),
      USERS_ALL: publication('Orvana_EagriCrop_UsersAll', { may: 'signedIn' }),
    },

    /** Gives the register's values also under their plain names, as forms ask for them: `NAZEV` for "lpi:NAZEV". */
    removeLpi<D extends object>(crop: D): D & Record<string, unknown> {
      const values = Object.entries(crop).filter(([key]) => key.startsWith('lpi:'))
      return Object.assign(crop, Object.fromEntries(values.map(([key, value]) => [key.slice('lpi:'.length), value])))
    },

    getSelectOptions({ list }: { list?: readonly string[] | null | undefined } = {}): Crop[] {
      return (this.find(offered(list)).fetch() as Crop[]).sort(inOptionOrder)
    },
  },
})

/** The register's second list, by the codes of the older grant applications. */
export const EagriCrops02A = collection('Orvana.EagriCrops02A', record({ _id: text().optional() }).open())

/** Of two crops with one name nobody would know which he chooses, and reports would tell them apart. */
function mustBeNew(name: string, own: string | undefined): void {
  const plainly = (text: string) => latinise(text).trim()
  const twin = EagriCrops.find(offered())
    .frozen()
    .find(crop => crop._id !== own && plainly(crop['lpi:NAZEV'] ?? '') === plainly(name))
  if (twin) throw refusedAt('NAZEV', t('eagri.codeLists.cropKnown', { name: twin['lpi:NAZEV'] }))
}

const createTypeId = (name: string): string => `orvana_${codeOf(name)}`

export const EagriCropsApi = {
  createTypeId,

  createOrUpdateUserCrop: method('Orvana_UserCrop_Submit', {
    args: [UserCropsSchema.pick('_id', 'NAZEV').extend({ before: beforeField() })],
    may: 'enumerations.edit',
    refused: EntryRefusals.crop,
    run({ _id, NAZEV, before: began }): void {
      const stored = _id ? EagriCrops.removeLpi(mustFind(EagriCrops, ownEntry(_id)) as Crop) : undefined
      if (stored) edited(stored, { NAZEV }, began)
      nameMustFit('NAZEV', NAZEV, stored?.NAZEV)
      if (stored?.NAZEV !== NAZEV) mustBeNew(NAZEV, _id)
      const crop = {
        'lpi:DATZMENY': '2016-03-08',
        'lpi:ID': createTypeId(NAZEV),
        'lpi:IDSKUPPLODIN': '',
        'lpi:LIMITN': null,
        'lpi:LIMITN2012': null,
        'lpi:NAZEV': NAZEV,
        'lpi:NAZEV_na': withoutMarks(NAZEV),
        'lpi:PLATNOSTDO': null,
        'lpi:PLATNOSTOD': '2000-01-01',
        last_update: new Date(),
      }
      save(EagriCrops, _id, _id ? crop : { ...crop, created: new Date() })
    },
  }),

  removeUserCrop: removal('Orvana_UserCrop_Remove', EagriCrops),

  getCrops: method('Orvana_Crops_GetAll', {
    args: [],
    may: 'signedIn',
    refused: EntryRefusals.remove,
    on: 'server',
    gives: as<Crop[]>(),
  }),

  getCropsNames: method('Orvana_Crops_GetNames', {
    // fields without a crop ask with null
    args: [list(text().optional()).max(10_000)],
    may: 'signedIn',
    refused: EntryRefusals.remove,
    run(ids): [string, string | undefined][] {
      const asked = ids.filter(id => typeof id === 'string')
      return asked.length ? EagriCrops.find(offered(asked)).map(crop => [crop._id, crop['lpi:NAZEV']]) : []
    },
  }),

  getSelectOptions: selectOptions('Orvana_Crops_GetSelectOptions'),
}
