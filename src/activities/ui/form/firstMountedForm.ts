import { onScopeDispose, shallowReactive } from 'vue'

const mounted = shallowReactive<object[]>([])

/**
 * A page has the form's dialog, and so has a dialog that opens over it. The store tells both of them to open, but a
 * record is written in one place: in the first, which knows the page's crops.
 */
export function useOnlyForm(): () => boolean {
  const mine = {}
  mounted.push(mine)
  onScopeDispose(() => void mounted.splice(mounted.indexOf(mine), 1))
  return () => mounted[0] === mine
}
