import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { failureText } from '../../../platform/browser.ts'
import {
  type AreaChange,
  type BuildingChange,
  type HeadChange,
  onlyTyped,
  type OpenedDraft,
  type ParcelChange,
  TaxDraftsApi,
  type Typed,
} from '../../data/taxDrafts.ts'

/** Typing has stopped for a moment. */
const PAUSE = 500
type Rows = { parcels: ParcelChange; buildings: BuildingChange; areas: AreaChange }

/** What is typed into a return, kept by the server as it is typed; `mayKeep`: whoever may only look keeps nothing. */
export function useTaxDraft({ taxPeriod, isStored, places: _, ...opened }: OpenedDraft, mayKeep: () => boolean) {
  const typed = shallowRef<Typed>(opened)
  const state = reactive({ isStored, failure: '' })
  const blank = (): Typed => ({ head: {}, parcels: {}, buildings: {}, areas: {} })
  let waiting = blank()
  const unsent = ref(0)
  let timer: ReturnType<typeof setTimeout> | undefined

  async function send(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const { head, ...rows } = waiting
    waiting = blank()
    const [parcels, buildings, areas] = [rows.parcels, rows.buildings, rows.areas].map(Object.values) as [
      ...[ParcelChange[], BuildingChange[], AreaChange[]],
    ]
    try {
      await TaxDraftsApi.keep.call({ taxPeriod, head, parcels, buildings, areas })
      Object.assign(state, { isStored: true, failure: '' })
    } catch (failure) {
      state.failure = failureText(failure)
      // the next attempt takes it along, unless something newer was typed there
      waiting = {
        head: { ...head, ...waiting.head },
        parcels: { ...rows.parcels, ...waiting.parcels },
        buildings: { ...rows.buildings, ...waiting.buildings },
        areas: { ...rows.areas, ...waiting.areas },
      }
    }
    unsent.value--
  }
  function later() {
    if (!mayKeep()) return
    if (timer === undefined) unsent.value++
    clearTimeout(timer)
    timer = setTimeout(send, PAUSE)
  }
  const now = () => void (timer !== undefined && send())

  const leave = (event: BeforeUnloadEvent) => {
    now()
    if (unsent.value || state.failure) event.preventDefault()
  }
  addEventListener('beforeunload', leave)
  onScopeDispose(() => {
    removeEventListener('beforeunload', leave)
    now()
  })

  return {
    typed,
    state,
    /** Without waiting for a pause in typing. */
    now,
    isSaving: computed(() => unsent.value > 0),
    changeHead(head: HeadChange) {
      typed.value = { ...typed.value, head: { ...typed.value.head, ...head } }
      Object.assign(waiting.head, head)
      later()
    },
    /** `record`: what stands there without anybody's typing. */
    change<K extends keyof Rows>(part: K, change: Rows[K], record: object = {}) {
      const rows = typed.value[part] as Record<string, Rows[K]>
      const row = onlyTyped({ ...rows[change._id], ...change }, record)
      typed.value = { ...typed.value, [part]: { ...rows, [change._id]: row } }
      ;(waiting[part] as Record<string, Rows[K]>)[change._id] = row
      later()
    },
    /** Back to what the records say. */
    async drop() {
      clearTimeout(timer)
      if (timer !== undefined) unsent.value--
      timer = undefined
      waiting = blank()
      await TaxDraftsApi.drop.call({ taxPeriod })
    },
  }
}
