import { computed, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { failureText } from '../../../platform/browser.ts'
import {
  type AreaChange,
  type BuildingChange,
  changed,
  type HeadChange,
  merged,
  onlyTyped,
  type OpenedDraft,
  type ParcelChange,
  TaxDraftsApi,
  type Typed,
} from '../../data/taxDrafts.ts'

/** Typing has stopped for a moment. */
const PAUSE = 500
type Rows = { parcels: ParcelChange; buildings: BuildingChange; areas: AreaChange }

/** On the line nothing is undefined, so fields that are as recorded again go by their names. */
const toSend = <T extends object>(rows: Record<string, T>) =>
  Object.values(rows).map(row => {
    const asRecorded = Object.keys(row).filter(key => row[key as keyof T] === undefined)
    return { ...row, ...(asRecorded.length && { asRecorded }) }
  })

/** What is typed into a return, kept by the server as it is typed; `mayKeep`: whoever may only look keeps nothing. */
export function useTaxDraft(
  { taxPeriod, isStored, head, parcels, buildings, areas }: OpenedDraft,
  mayKeep: () => boolean,
) {
  const typed = shallowRef<Typed>({ head, parcels, buildings, areas })
  const state = reactive({ isStored, failure: '' })
  const blank = (): Typed => ({ head: {}, parcels: {}, buildings: {}, areas: {} })
  let waiting = blank()
  /** What is on its way to the server. */
  let sending: Typed[] = []
  const unsent = ref(0)
  let timer: ReturnType<typeof setTimeout> | undefined

  async function send(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const mine = waiting
    waiting = blank()
    sending.push(mine)
    const { head, parcels, buildings, areas } = mine
    try {
      await TaxDraftsApi.keep.call({
        taxPeriod,
        head,
        parcels: toSend(parcels),
        buildings: toSend(buildings),
        areas: toSend(areas),
      })
      Object.assign(state, { isStored: true, failure: '' })
    } catch (failure) {
      state.failure = failureText(failure)
      // the next attempt takes it along, unless something newer was typed there
      waiting = merged(mine, waiting)
    }
    sending = sending.filter(changes => changes !== mine)
    unsent.value--
  }
  function later() {
    if (!mayKeep()) return
    if (timer === undefined) unsent.value++
    clearTimeout(timer)
    timer = setTimeout(send, PAUSE)
  }
  function take(changes: Typed) {
    typed.value = changed(typed.value, changes)
    waiting = merged(waiting, changes)
    later()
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
    changeHead: (head: HeadChange) => take({ ...blank(), head }),
    /** `record`: what stands there without anybody's typing. */
    change<K extends keyof Rows>(part: K, change: Rows[K], record: object = {}) {
      take({ ...blank(), [part]: { [change._id]: onlyTyped(change, record) } })
    },
    /** Somebody has changed what is kept; what was typed here since stands over it. */
    follow(kept: Typed) {
      typed.value = [...sending, waiting].reduce(changed, kept)
      state.isStored = true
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
