import type { Option, ServerKey } from './selectOptions.ts'

type Key = ServerKey | 'storeItemTypes' | 'fuels'
type Getters = Record<string, (path: string) => unknown>

/** What the lists of `storesStore` call a record, as they stand now; an empty text for one that they don't hold. */
export function optionNames(rootGetters: unknown) {
  const getField = (rootGetters as Getters)['storesStore/getField']!
  const options = (key: Key) => getField(`selectOptions.${key}.items`) as readonly Option[]
  const lists = new Map<Key, Map<unknown, string>>()
  function nameOf(key: Key, value: unknown): string {
    let names = lists.get(key)
    if (!names) lists.set(key, (names = new Map(options(key).map(option => [option.value, option.text]))))
    return names.get(value) ?? ''
  }
  const branches = options('companyBranches')
  return {
    nameOf,
    /** What names no branch belongs to this one. */
    defaultBranch: branches[0]?.value as string | undefined,
    /** A farm with a single branch doesn't name it. */
    branchOf: (id: string | null | undefined): string | undefined =>
      branches.length > 1 ? nameOf('companyBranches', id || branches[0]!.value) : undefined,
  }
}
