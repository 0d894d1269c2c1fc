import { stateOf } from '../../platform/browser.ts'
import type { OptionsKey } from './selectOptions.ts'

/** What the lists of `storesStore` call a record, as they stand now; an empty text for one that they don't hold. */
export function optionNames() {
  const { selectOptions } = stateOf('storesStore')
  const lists = new Map<OptionsKey, Map<string, string>>()
  function nameOf(key: OptionsKey, value: string | undefined): string {
    let names = lists.get(key)
    if (!names) lists.set(key, (names = new Map(selectOptions[key].items.map(option => [option.value, option.text]))))
    return names.get(value ?? '') ?? ''
  }
  const branches = selectOptions.companyBranches.items
  return {
    nameOf,
    /** What names no branch belongs to this one. */
    defaultBranch: branches[0]?.value,
    /** A farm with a single branch doesn't name it. */
    branchOf: (id: string | null | undefined): string | undefined =>
      branches.length > 1 ? nameOf('companyBranches', id || branches[0]!.value) : undefined,
  }
}
