import { AnimalHelpers } from '../../../core/data/feeding.ts'
import { as, collection, type Doc, free, method, number, publication, record, text } from '../../../platform/data.ts'
import { EntryRefusals } from './entries.ts'

const plainRecord = () => record({ _id: text().optional() }).open()

/** A cadastral area. */
const DistrictSchema = record({ _id: text().optional(), kod_ku: text(), nazev: text() }).open()

/** Copies of those that somebody has looked for, as the office's list is no collection. */
export const EagriDistricts = collection('Orvana.EagriDistricts', DistrictSchema, { indexes: ['kod_ku'] })

export const EagriDistrictsApi = {
  PUB: {
    /** By a part of the name; programs beside this one ask for it. */
    ALL_BY_NAME: publication('Orvana_Eagri_DistrictsByNamePart', { args: [text().optional()], may: 'signedIn' }),
  },
  /** Those that the farm has, or has had, fields in. */
  getDistricts: method('Orvana_EagriDistricts_GetDistricts', {
    args: [],
    may: 'signedIn',
    refused: EntryRefusals.districts,
    on: 'server',
    gives: as<{ kod_ku: string; nazev: string }[]>(),
  }),
}

const EnumerationSchema = record({
  _id: text().optional(),
  /** Number of the list that the entry belongs to. */
  code: number(),
  item: free<{ KOD: string; NAZEV: string }>(),
})
export type EnumerationEntry = Doc<typeof EnumerationSchema> & { _id: string }

/** The registry's own code lists, all in one. */
export const EagriEnumerations = collection('Orvana.EagriEnumerations', EnumerationSchema, { indexes: ['code'] })

const LAND_USES = 5

export const EagriEnumerationsApi = {
  PUB: { ALL: publication('Orvana_Eagri_EnumerationsAll', { may: 'signedIn' }) },
  /** What land is used for: arable land, meadows, vineyards. */
  getCultures: method('Eagri_Enumerations_GetCultures', {
    args: [],
    may: 'signedIn',
    refused: EntryRefusals.cultures,
    on: 'server',
    gives: as<EnumerationEntry[]>(),
  }),
}
export const landUses = (): EnumerationEntry[] => EagriEnumerations.find({ code: LAND_USES }).fetch()

/** Livestock as the animal registry counts it. */
export const EagriFeedingCategories = collection(
  'Kelmora.EagriFeedingCategories',
  record({
    _id: text().optional(),
    Kod: text(),
    Popis: text().optional(),
    /** Live weight of one animal in kilograms. */
    PrumernaHmotnost: number().optional(),
  }).open(),
  {
    helpers: {
      getName(): string | undefined {
        return (this as { Popis?: string }).Popis
      },
    },
    finders: { PUB: { ALL: publication('Kelmora.EagriFeedingCategories', { may: 'signedIn' }) } },
  },
)

/** The animals that an input names by their stall, such as "CZ123/4-71". */
export const feedingCategoryName = (id: string | null | undefined): string =>
  (id && EagriFeedingCategories.findOne({ Kod: AnimalHelpers.getFeedingCategoryIdFromSelectValue(id) })?.getName()) ||
  ''

export const EagriAnimals = collection('Kelmora.EagriAnimals', plainRecord())

const hidden = () => text().optional().hint({ hidden: true })
export const eagriNitroRulesSchema = record({ _id: hidden(), KOD: hidden(), TEXT: hidden() })

/** What the measures of the nitrate directive demand, by their codes. */
export const EagriNitroRules = collection('Kelmora.EagriNitroRules', eagriNitroRulesSchema, {
  finders: { PUB: { ALL: publication('Kelmora.EagriNitroRules', { may: 'signedIn' }) } },
})

const AeoSchema = record({
  _id: text().optional(),
  item: free<{
    IDDPB?: unknown
    ZKOD?: unknown
    CTVEREC?: unknown
    PLATNOSTOD?: string
    PLATNOSTDO?: string | null
  }>(),
  user_id: text().optional(),
  company_id: text().optional(),
}).open()
type Aeo = Doc<typeof AeoSchema>

/** Agri-environment commitments of soil blocks. */
export const EagriLandAreasAEO2 = collection('Orvana.EagriLandAreasAEO2', AeoSchema, {
  grows: true,
  indexes: ['user_id'],
  finders: {
    /** Puts the list in place of all there is: one transaction, or none of it. */
    import(list: unknown): void {
      if (!Array.isArray(list)) return
      this.remove({})
      for (const each of list) this.insert(each as Aeo)
    },
  },
})

/** Who farms which land, as the public land registry tells it. */
export const PublicLpisUsers = collection('Orvana.PublicLpis.Users', plainRecord())
export const WorkingGeometries = collection('Orvana.LPIS.Imports.WorkingGeometries', plainRecord())
