import { as, currentCaller, Failure, flag, free, method, owned, record, text, Users } from '../../platform/data.ts'
import { FilterSets } from './filterSets.ts'

interface Settings {
  tablesSettings?: Record<string, string[]>
  settings?: { defaultFilterSets?: Record<string, string> }
}

const mine = (): Settings => (currentCaller().user as { profile?: Settings } | undefined)?.profile ?? {}
const store = (path: string, value: unknown) =>
  Users.update({ _id: currentCaller().userId }, { $set: { [path]: value } })

const areColumnNames = (value: unknown) =>
  Array.isArray(value) && value.length <= 200 && value.every(name => typeof name === 'string' && name.length <= 100)

/** The id of the caller's default set for a kind of list. */
export const defaultFilterSetId = (type: string): string | undefined => mine().settings?.defaultFilterSets?.[type]

/** What a user has set for his own lists; it holds on all of his devices. */
export const UserSettingsApi = {
  /** Columns shown, in their order, by the key of the table. */
  saveTablesSettings: method('Orvana_User_SaveTablesSettings', {
    args: [
      free<Record<string, string[]>>().check(tables =>
        Object.values(tables).every(areColumnNames) ? true : 'common.badArguments',
      ),
    ],
    may: 'signedIn',
    run(tables) {
      store('profile.tablesSettings', { ...mine().tablesSettings, ...tables })
    },
  }),
  getUserDefaultFilterSet: method('Orvana_User_GetUserDefaultFilterSet', {
    args: [record({ filterSetType: text() })],
    may: 'signedIn',
    on: 'server',
    gives: as<string | undefined>(),
  }),
  setUserDefaultFilterSet: method('Orvana_User_SetUserDefaultFilterSet', {
    args: [record({ filterSet: record({ _id: text() }).open(), unset: flag().optional() })],
    may: 'signedIn',
    run({ filterSet, unset }) {
      const set = FilterSets.findOne(owned(filterSet._id))
      if (!set?.type) throw new Failure(404, 'packages.ui-vue-components.components.VOrvFiltersSets.gone')
      const { [set.type]: former, ...others } = mine().settings?.defaultFilterSets ?? {}
      const kept = unset ? (former === set._id ? {} : { [set.type]: former }) : { [set.type]: set._id }
      store('profile.settings.defaultFilterSets', { ...others, ...kept })
    },
  }),
}
