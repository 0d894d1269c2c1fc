import { CompaniesApi } from '../../accounts/data/companies.ts'
import { type Found, InputSearchApi } from '../../activities/data/inputSearch.ts'
import { dayOf } from '../../core/data/dates.ts'
import { OrvApi } from '../../core/data/methodNames.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { Machines, MachinesApi } from '../../machines/data/machines.ts'
import type { Kept, Question } from '../../platform/browser.ts'
import { Failure } from '../../platform/data.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi, type StoreItemStats } from '../data/storeItemsApi.ts'
import { Stores, StoresApi } from '../data/stores.ts'
import type { Option } from './selectOptions.ts'

const { name: STATS } = StoreItemsApi.getStats
type Asked<Method extends { call(asked: never): unknown }> = Parameters<Method['call']>[0]

/** The device knows what lies there now, and of no other day. */
function statsToday(known: Record<string, StoreItemStats>, { date_to }: Asked<typeof StoreItemsApi.getStats>) {
  if (dayOf(date_to ?? new Date()) !== dayOf(new Date())) throw new Failure('link.lost', 'stores.refusals.needsSignal')
  return known
}

type Wanted = { list?: readonly string[] } | undefined
const chosen = (known: Option[], asked: Wanted) =>
  known.filter(({ value }) => !asked?.list || asked.list.includes(value))
/** The forms of works keep the products that the farm has on its cards: enough to name them, not to choose another. */
const namedBy =
  (field: string) =>
  ({ results }: Found<{ _id: string }>, asked: Wanted): Option[] => {
    if (!asked?.list) throw new Failure('link.lost', 'stores.refusals.needsSignal')
    const options = results.map(row => ({ text: String((row as Record<string, unknown>)[field]), value: row._id }))
    return chosen(options, asked)
  }

const { EagriCropsApi, EagriFertilizersNitroApi, EagriPlantsProtectionsApi } = OrvApi.Eagri

/** What lies in the stores, which is looked up in the shop and in the yard too. */
export default {
  // the forms of works keep the stores, their cards and the machines
  subscriptions: () => [],
  answers: (): Question[] => [
    [STATS, { date_to: new Date() }],
    [CompaniesApi.getBranches.name],
    [CompaniesApi.getBranchesOptions.name, {}],
    [FieldsApi.getSelectOptions.name, {}],
  ],
  finders: {
    [STATS]: { in: STATS, find: statsToday },
    [StoresApi.getStores.name]: {
      in: STATS,
      find: (_: unknown, asked: Asked<typeof StoresApi.getStores>) => Stores.getStores(asked).fetch(),
    },
    [StoreItemsApi.getStoreItems.name]: {
      in: STATS,
      find: (_: unknown, asked: Asked<typeof StoreItemsApi.getStoreItems>) => StoreItems.getStoreItems(asked),
    },
    [MachinesApi.getSelectOptions.name]: {
      in: STATS,
      find: (_: unknown, asked: Asked<typeof MachinesApi.getSelectOptions>) => Machines.getSelectOptions(asked ?? {}),
    },
    [FieldsApi.getSelectOptions.name]: { in: FieldsApi.getSelectOptions.name, find: chosen },
    [EagriCropsApi.GetSelectOptions]: { in: InputSearchApi.crops.name, find: namedBy('lpi:NAZEV') },
    [EagriFertilizersNitroApi.GetSelectOptions]: { in: InputSearchApi.fertilizers.name, find: namedBy('NAZ') },
    [EagriPlantsProtectionsApi.GetSelectOptions]: { in: InputSearchApi.plantsProtections.name, find: namedBy('OJP') },
  },
  deletes: {
    [StoresApi.deleteStore.name]: () => true,
    [StoreItemsApi.deleteStoreItem.name]: () => true,
  },
} satisfies Kept
