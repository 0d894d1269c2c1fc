import { OrvApi } from '../../core/data/methodNames.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreScheduledMoveRules } from '../data/storeScheduledMoveRules.ts'

/** A record by its id, or a word of the program by its code; some lists tell more of each. */
export interface Option {
  text: string
  value: string
  [more: string]: unknown
}

/** Most lists come as choices, that of the machines as their records. */
export const asOption = (given: Option | { _id: string; name?: string }): Option =>
  'value' in given ? given : { text: given.name ?? '', value: given._id }

/** Lists that are known here, by the actions that fill them. */
export const localOptions = {
  fetchStoreItemTypesOptions: { storeItemTypes: StoreItems.getStoreItemTypesOptions },
  fetchFuelsOptions: { fuels: StoreItems.getFuelsOptions },
  fetchItemMovesTypesOptions: {
    itemMovesTypesIn: ItemMoves.getTypesInOptions,
    itemMovesTypesOut: ItemMoves.getTypesOutOptions,
    itemMovesTypes: ItemMoves.getTypesOptions,
  },
  fetchStoreRuleRepeatOptions: { ruleRepeatTypes: StoreScheduledMoveRules.getRepeatTypeOptions },
} as const

const { Eagri, Fields, Machines, Stores, Users } = OrvApi
/** Lists that the server gives, whole or for some ids, by the actions that ask for them. */
export const serverOptions = {
  fetchCropsOptions: ['crops', Eagri.EagriCropsApi.GetSelectOptions],
  fetchFertilizersOptions: ['fertilizers', Eagri.EagriFertilizersNitroApi.GetSelectOptions],
  fetchLandAreasOptions: ['landAreas', Fields.FieldsApi.GetSelectOptions],
  fetchPlantsProtectionsOptions: ['plantsProtections', Eagri.EagriPlantsProtectionsApi.GetSelectOptions],
  fetchMachinesOptions: ['machines', Machines.MachinesApi.GetSelectOptions],
  fetchStoresOptions: ['stores', Stores.StoresApi.GetSelectOptions],
  fetchStoreItemsOptions: ['storeItems', Stores.StoreItemsApi.GetSelectOptions],
  fetchCompanyBranchesOptions: ['companyBranches', Users.UserApi.GetCompaniesSelectOptions],
} as const
export type ServerKey = (typeof serverOptions)[keyof typeof serverOptions][0]

interface LocalList {
  items: readonly Option[]
}
export interface ServerList extends LocalList {
  /** The list is whole. */
  allItems: boolean
  fetching: boolean
}
const local = (): LocalList => ({ items: [] })
const server = (): ServerList => ({ items: [], allItems: false, fetching: false })

export const emptyOptions = () => ({
  storeItemTypes: local(),
  fuels: local(),
  crops: server(),
  fertilizers: server(),
  landAreas: server(),
  plantsProtections: server(),
  itemMovesTypesIn: local(),
  itemMovesTypesOut: local(),
  itemMovesTypes: local(),
  /** Names of crops alone. */
  storeItemActivityCrops: { items: [] as readonly string[] },
  machines: server(),
  ruleRepeatTypes: local(),
  stores: server(),
  storeItems: server(),
  companyBranches: server(),
})
/** Of the lists that hold options. */
export type OptionsKey = Exclude<keyof ReturnType<typeof emptyOptions>, 'storeItemActivityCrops'>
