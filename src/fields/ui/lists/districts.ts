import { computed, shallowReactive, shallowRef, toRef, watch } from 'vue'
import { sortedInCzech } from '../../../core/data/czech.ts'
import { type Asked, failureText, latest } from '../../../platform/browser.ts'
import { addUnder } from '../../../platform/data.ts'

/** Districts a time, records of each at first, and each time that somebody asks for more. */
const [DISTRICTS, FIRST, MORE] = [3, 6, 12]
/** So many more are shown at once: a button in place of the last field would only hide it. */
const LAST_FEW = 3
const beginningOf = <R>(records: readonly R[], count: number, limit: number): readonly R[] =>
  count <= limit + LAST_FEW ? records : records.slice(0, limit)

/** A page of records for each district that was asked for. */
export type DistrictPages<R> = Record<string, { records: readonly R[]; count: number }>

export interface DistrictSource<R> {
  /** Names of the districts that hold something of what is listed. */
  names(): Promise<string[]>
  page(asked: { districts: string[]; limit: number; skip?: number }): Promise<DistrictPages<R>>
}

/** A district in the list, as far as it is shown. */
export interface DistrictInList<R> {
  name: string
  records: readonly R[]
  /** Of all records that match. */
  count: number
  loading: boolean
}

/** What is shown of a list; reactive. */
export interface Districts<R> {
  readonly shown: readonly DistrictInList<R>[]
  /** There are districts that have not been shown. */
  readonly hasMore: boolean
  /** Why the last addition did not come. */
  readonly failure: string
  /** How many districts have been asked for; changes with each addition. */
  readonly asked: number
  more(): Promise<void>
  moreOf(name: string): Promise<void>
}

/**
 * A long list that comes district by district as somebody reads on. It begins anew when what the question reads changes;
 * what was asked before that counts no more. What is shown stays until the new beginning is there.
 */
export function useDistricts<R>(
  question: () => DistrictSource<R>,
): Districts<R> & { readonly state: Asked; ask(): void } {
  const list = shallowRef<{ source?: DistrictSource<R>; names: string[]; asked: number }>({
    names: [],
    asked: 0,
  })
  const shown = shallowRef<readonly DistrictInList<R>[]>([])
  const [loadingMore, failure, times] = [shallowRef(false), shallowRef(''), shallowRef(0)]
  const asking = latest()

  async function pages(source: DistrictSource<R>, districts: string[], limit: number): Promise<DistrictInList<R>[]> {
    if (!districts.length) return []
    const found = await source.page({ districts, limit: limit + LAST_FEW })
    return districts.flatMap(name => {
      const { records: all = [], count = 0 } = found[name] ?? {}
      const records = beginningOf(all, count, limit)
      return records.length ? [shallowReactive({ name, records, count, loading: false })] : []
    })
  }
  async function begin(source: DistrictSource<R>) {
    const names = await source.names()
    return { names, first: await pages(source, names.slice(0, DISTRICTS), FIRST) }
  }

  // only the question is followed: what its answers are made of may change without a new list
  const asked = computed(() => ({ source: question(), time: times.value }))
  const start = ({ source }: { source: DistrictSource<R> }) => {
    list.value = { names: [], asked: 0 }
    loadingMore.value = false
    failure.value = ''
    void asking(begin(source), ({ names, first }) => {
      list.value = { source, names, asked: Math.min(DISTRICTS, names.length) }
      shown.value = first
    })
  }
  watch(asked, start, { immediate: true })

  /** Adds to the list as it is, unless it has begun anew meanwhile. */
  async function add<T>(
    waiting: { value: boolean },
    work: (source: DistrictSource<R>) => Promise<T>,
    take: (found: T) => void,
  ): Promise<void> {
    const { source } = list.value
    if (!source || waiting.value) return
    const isSame = () => list.value.source === source
    waiting.value = true
    failure.value = ''
    try {
      const found = await work(source)
      if (isSame()) take(found)
    } catch (fault) {
      if (isSame()) failure.value = failureText(fault)
    } finally {
      if (isSame()) waiting.value = false
    }
  }

  return {
    get shown() {
      return shown.value
    },
    get state() {
      return asking.state
    },
    get hasMore() {
      return list.value.asked < list.value.names.length
    },
    get failure() {
      return failure.value
    },
    get asked() {
      return list.value.asked
    },

    async more() {
      const { names, asked } = list.value
      const next = names.slice(asked, asked + DISTRICTS)
      if (!next.length) return
      await add(
        loadingMore,
        source => pages(source, next, FIRST),
        found => {
          shown.value = [...shown.value, ...found]
          list.value = { ...list.value, asked: asked + next.length }
        },
      )
    },

    async moreOf(name) {
      const district = shown.value.find(one => one.name === name)
      if (!district) return
      await add(
        toRef(district, 'loading'),
        source => source.page({ districts: [name], limit: MORE, skip: district.records.length }),
        found => (district.records = [...district.records, ...(found[name]?.records ?? [])]),
      )
    },

    ask: () => void times.value++,
  }
}

/**
 * The same for records that the page has already: they are only drawn as somebody reads on. It begins anew when the
 * question changes, not when a record does.
 */
export function useLocalDistricts<R>(
  records: () => readonly R[],
  districtOf: (record: R) => string,
  question: () => unknown,
): Districts<R> {
  const asked = shallowRef(DISTRICTS)
  const limits = shallowReactive(new Map<string, number>())
  watch(question, () => {
    asked.value = DISTRICTS
    limits.clear()
  })
  const districts = computed(() => {
    const byName = new Map<string, R[]>()
    for (const record of records()) {
      const name = districtOf(record)
      addUnder(byName, name, record)
    }
    return sortedInCzech([...byName], ([name]) => name)
  })
  // a district that stays as it was is the same object, and its cards are not drawn anew
  const before = new Map<string, DistrictInList<R>>()
  function page([name, all]: [string, R[]]): DistrictInList<R> {
    const records = beginningOf(all, all.length, limits.get(name) ?? FIRST)
    const last = before.get(name)
    const isSame =
      last?.count === all.length &&
      last.records.length === records.length &&
      records.every((record, i) => record === last.records[i])
    if (isSame) return last
    const district = { name, records, count: all.length, loading: false }
    before.set(name, district)
    return district
  }
  const shown = computed(() => districts.value.slice(0, asked.value).map(page))

  return {
    get shown() {
      return shown.value
    },
    get hasMore() {
      return asked.value < districts.value.length
    },
    get asked() {
      return asked.value
    },
    failure: '',
    // whoever still sees the end of the list asks again at once
    more: async () => void asked.value++,
    moreOf: async name => void limits.set(name, (limits.get(name) ?? FIRST) + MORE),
  }
}
