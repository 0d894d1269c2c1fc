import { computed } from 'vue'
import { useAnswer } from '../../../platform/browser.ts'
import type { AttributeValues, CustomAttribute } from '../../data/customAttributes.ts'
import { EnumerationsApi, EnumerationValuesApi, valueLabel } from '../../data/enumerations.ts'
import { wholeList } from '../wholeList.ts'

export interface Choice {
  value: string
  text: string
}
type Choices = ReadonlyMap<string, readonly Choice[]>
interface Wanted {
  _id: string
  type_id: string
  ids?: string[]
}

/** The values of a list, or these of them, among which may be such as are offered no more. */
async function choicesOf(enumeration_id: string, _id?: string[]): Promise<Choice[]> {
  const [{ items }, list] = await Promise.all([
    EnumerationValuesApi.findByFilters.call({ ...wholeList, enumeration_id, _id }),
    EnumerationsApi.getById.call({ _id: enumeration_id }),
  ])
  return items.map(value => ({ value: value._id, text: valueLabel(value, list?.label) }))
}

/** One list that doesn't come keeps the others from nobody. */
const none = (failure: unknown): Choice[] => {
  console.error(failure)
  return []
}

/** What each attribute is chosen from; a value that was taken off its list is still told where a record holds it. */
export function useChoices(
  attributes: () => readonly Pick<CustomAttribute, '_id' | 'type' | 'type_id'>[] | undefined,
  values: () => AttributeValues | null | undefined,
) {
  const listed = () =>
    attributes()?.flatMap(({ _id, type, type_id }) => (type === 'enumeration' && type_id ? [{ _id, type_id }] : []))
  const gather = async (asked: Wanted[]): Promise<Choices> =>
    new Map(
      await Promise.all(
        asked.map(async ({ _id, type_id, ids }) => [_id, await choicesOf(type_id, ids).catch(none)] as const),
      ),
    )

  const offered = useAnswer(() => {
    const asked = listed()
    return asked && gather(asked)
  })
  /** As text, so that further edits ask nothing anew. */
  const gone = computed(() => {
    if (!offered.value) return ''
    const held = listed()!.map(({ _id, type_id }) => {
      const known = offered.value!.get(_id)
      const ids = [values()?.[_id] ?? []].flat().filter(id => !known?.some(({ value }) => value === id))
      return { _id, type_id, ids }
    })
    return JSON.stringify(held.filter(({ ids }) => ids.length))
  })
  const former = useAnswer(() => (gone.value.length > 2 ? gather(JSON.parse(gone.value) as Wanted[]) : undefined))

  const isReady = () => !!offered.value && (gone.value.length <= 2 || !!former.value)
  const of = (id: string): Choice[] => [...(offered.value?.get(id) ?? []), ...(former.value?.get(id) ?? [])]

  return {
    get loading() {
      return !isReady() && !offered.state.failure
    },
    of,
    /** Of the values that a record holds those that can be told; the others' ids would say nothing to anybody. */
    told(id: string, held: unknown): string[] {
      const known = isReady() ? of(id) : []
      return [held ?? []].flat().filter((each): each is string => known.some(({ value }) => value === each))
    },
  }
}
