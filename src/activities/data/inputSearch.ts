import { NAME_CARDS } from '../../stores/data/permissions.ts'
import type { Crop } from '../../eagri/data/codeLists/crops.ts'
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'
import { as, flag, method, record, text, whole } from '../../platform/data.ts'

/** A page of what a search has found. */
export interface Found<Row> {
  results: Row[]
  /** Of all pages together. */
  allCount: number
}
/** What is shown of a product until it is chosen. */
export interface FoundProduct {
  _id: string
  OJP?: string
  ROZHODNUTI: { DRZ_ROZH?: string }[]
  /** In which it is usually dosed. */
  dose_unit?: string | undefined
  /** From the short list that stands in for a register which could not be fetched. */
  is_sample?: boolean | undefined
}
/** All that a work asks of a fertiliser: without a signal, what was found is all that the device has of it. */
export type FoundFertilizer = Pick<
  Fertilizer,
  | ('_id' | 'NAZ' | 'VYR' | 'ZAD' | 'dry_substance' | 'organic_substance')
  | ('CH_N' | 'CH_P' | 'CH_K' | 'CH_CA' | 'CH_MG' | 'CH_S' | 'CH_C')
  | ('TYP_MJ' | 'KOEFPREP' | 'NS' | 'user_id' | 'is_sample')
>
export interface FoundOther {
  _id: string
  name: string
}
export type FoundCrop = Pick<Crop, '_id' | 'lpi:NAZEV'>

const page = { limit: whole().min(1).max(1000).default(30), skip: whole().min(0).default(0) }
const searched = record({ search: text().max(200).optional(), ...page })
const searchedOrStored = searched.extend({ onlyStores: flag().optional() })
const typed = () => text().max(200).optional()
// the record books choose their inputs in the same way
const asking = { clean: true, may: [...NAME_CARDS, 'evidences.view', 'map.view'], on: 'server' } as const

/** What work uses up, found while somebody types. What the farm has on its cards comes first. */
export const InputSearchApi = {
  fertilizers: method('Orvana_InputSearch_FertilizersSearch', {
    args: [searchedOrStored],
    ...asking,
    gives: as<Found<FoundFertilizer>>(),
  }),
  crops: method('Orvana_InputSearch_CropsSearch', {
    args: [searchedOrStored],
    ...asking,
    gives: as<Found<FoundCrop>>(),
  }),
  other: method('Orvana_InputSearch_OtherSearch', {
    args: [searched],
    ...asking,
    gives: as<Found<FoundOther>>(),
  }),
  plantsProtections: method('Orvana_InputSearch_PlantsProtectionsSearch', {
    args: [
      record({
        search: record({
          name: typed(),
          active_component: typed(),
          crop_id: typed(),
          pp_function: typed(),
          eco: typed(),
          waters_2lvl: typed(),
          onlyStores: flag().optional(),
        }).optional(),
        ...page,
      }),
    ],
    ...asking,
    gives: as<Found<FoundProduct>>(),
  }),
  /** Of a product by its id: a unit is proposed with a signal and without one, and whole products are too large to keep. */
  doseUnit: method('Orvana_InputSearch_DoseUnit', {
    args: [text().max(100)],
    may: asking.may,
    on: 'server',
    gives: as<string | undefined>(),
  }),
}
