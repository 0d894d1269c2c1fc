import { shallowReactive } from 'vue'
import type { Field } from '../../data/fields.ts'
import { getOutlines } from '../../data/outlines.ts'
import { inItsFrame } from '../../../widgets/offers.ts'

/** Fields a question: on a weak signal the first pictures must not wait for the last ones. */
const AT_ONCE = 24

/** Undefined while it is still to come, null where there is none. */
export type OutlineOf = (fieldId: string) => NonNullable<Field['polygon']> | null | undefined

/** Outlines of the fields that somebody looks at; those of a whole farm would keep a weak signal busy. */
export function useOutlines(): OutlineOf {
  const found = shallowReactive(new Map<string, ReturnType<OutlineOf>>())
  const asked = new Set<string>()
  const next: string[] = []
  let isWaiting = false

  async function ask(): Promise<void> {
    const ids = next.splice(0, AT_ONCE)
    // without an answer too: the text beside a picture says it all
    const answer = await getOutlines.call(ids).catch(() => [])
    const outlines = new Map(answer.map(({ _id, polygon }) => [_id, polygon]))
    for (const id of ids) inItsFrame(() => found.set(id, outlines.get(id) ?? null))
    isWaiting = next.length > 0
    if (isWaiting) void ask()
  }

  return id => {
    if (!asked.has(id)) {
      asked.add(id)
      next.push(id)
      // those that come into sight together are asked for together
      if (!isWaiting) setTimeout(() => void ask(), 50)
      isWaiting = true
    }
    return found.get(id)
  }
}
