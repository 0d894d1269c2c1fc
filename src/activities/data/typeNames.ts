import { shallowRef } from '@vue/reactivity'
import { as, method, setNames } from '../../platform/data.ts'

/** What a farm calls kinds of work, by their codes. */
export interface TypeNames {
  /** Those that it has made itself. */
  own: Readonly<Record<string, string>>
  /** "22 - Hnojení": what its accounting calls them, where that is connected. */
  accounting: Readonly<Record<string, string>>
}

export const getTypeNames = method('Orvana_Activities_GetTypeNames', {
  args: [],
  may: 'signedIn',
  on: 'server',
  gives: as<TypeNames>(),
})

// the page alone asks; the server writes its papers in the farm's own words
const told = shallowRef<TypeNames>({ own: {}, accounting: {} })
let asked: Promise<TypeNames> | undefined

/** What the farm calls kinds of work, as far as the page has been told; reactive. */
export const typeNames = (): TypeNames => told.value

/** Asks anew; to be called after every change of the accounting and of what is assigned to it. */
export async function loadTypeNames(): Promise<void> {
  const question = (asked = getTypeNames.call())
  const names = await question
  if (asked !== question) return
  told.value = names
  // for whoever looks up a code among the texts
  setNames({ ...names.own, ...names.accounting })
}
