import { computed, nextTick, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { idsIn, waitingChanges } from '../../../platform/browser.ts'
import { comeAbove, comeBetween, withGone, withoutNewcomers } from './listChanges.ts'

const RETRY_MS = 100
/** A tap is over only when what was tapped has had its turn. */
const AFTER_TAP_MS = 300

/** Whether a finger is down, or was a moment ago. */
function useFinger(): () => boolean {
  let isDown = false
  let lifted = 0
  const down = () => void (isDown = true)
  const up = () => {
    isDown = false
    lifted = Date.now()
  }
  // a finger that scrolls cancels its pointer, but goes on touching
  const heard = { pointerdown: down, pointerup: up, touchend: up, touchcancel: up }
  for (const [name, hear] of Object.entries(heard)) addEventListener(name, hear, { capture: true, passive: true })
  onScopeDispose(() => {
    for (const [name, hear] of Object.entries(heard)) removeEventListener(name, hear, { capture: true })
  })
  return () => isDown || Date.now() - lifted < AFTER_TAP_MS
}

/** Once a change is answered, the list may take so long to show it. */
const OWN_DOING_MS = 10_000

/** Whether this page has just changed a record: what somebody removes himself goes at once. */
function useOwnDoing(): (id: string) => boolean {
  /** Ids of changed records, and until when each counts as just changed: for ever, as long as its change waits. */
  const own = new Map<unknown, number>()
  function note() {
    const waiting = new Set(waitingChanges().flatMap(({ params, written = [] }) => [...idsIn(params[0]), ...written]))
    for (const [id, until] of own) if (until === Infinity && !waiting.has(id)) own.set(id, Date.now() + OWN_DOING_MS)
    for (const id of waiting) own.set(id, Infinity)
  }
  watch(waitingChanges, note, { immediate: true, flush: 'sync' })
  return id => (own.get(id) ?? 0) > Date.now()
}

interface Read {
  /** The ids of the records that can be read, and of some below them, with where they stand. */
  cards: readonly [string, number][]
  /** The list's beginning is in sight. */
  isBeginning: boolean
}
function inSight(place: HTMLElement): Read {
  const header = parseFloat(getComputedStyle(place).getPropertyValue('--v-layout-top')) || 0
  const cards = [...place.querySelectorAll<HTMLElement>('[data-id]')]
  const first = cards.findIndex(card => card.getBoundingClientRect().top >= header)
  const below = first < 0 ? [] : cards.slice(first, first + 40)
  return {
    cards: below.map(card => [card.dataset.id!, card.getBoundingClientRect().top]),
    isBeginning: first <= 0,
  }
}
const idsRead = ({ cards }: Read) => new Set(cards.flatMap(([id, top]) => (top < innerHeight ? [id] : [])))

/** Each step of scrolling asks for the list, which takes long to draw. */
const areSame = <T>(one: readonly T[], other: readonly T[]) =>
  one.length === other.length && one.every((record, i) => record === other[i])

interface List<T> {
  place: Readonly<Ref<HTMLElement | null>>
  wanted: () => readonly T[]
  /** Which list it is. */
  question: () => string
  /** How much of it is asked for. */
  limit: () => number
  /** Whether `wanted` answers the latest question. */
  isAnswered: () => boolean
  /** What comes in above pushes the last ones out, so that no scrolling keeps the place. */
  isPaged: () => boolean
  /** Whoever has entered a record looks for it. */
  isOwn: (record: T) => boolean
  /**
   * Somebody is about to press one row after the other: none is to come where another one was, also out of sight. Else what
   * others remove keeps its place only as long as it is in sight.
   */
  keepsPlaces: () => boolean
}

export interface Steady<T> {
  readonly shown: Readonly<Ref<readonly T[]>>
  /** The same, with what has left the list since and keeps its place. */
  readonly rows: Readonly<Ref<readonly T[]>>
  /** Of the rows those that have left it. */
  readonly gone: Readonly<Ref<ReadonlySet<string>>>
  /** New records that would push down what is in sight. They come in when the list is scrolled, or asked for. */
  readonly waiting: Readonly<Ref<readonly T[]>>
  letIn(): void
}

/**
 * What a list shows. What others save waits while a finger is down or a menu is open, and whatever comes or goes above
 * the place where somebody reads, that place stays where it is. An answer to another question shows at once.
 */
export function useSteady<T extends { _id: string }>(list: List<T>): Steady<T> {
  const { place, wanted, question, limit, isAnswered, isPaged, isOwn, keepsPlaces } = list
  const shown = shallowRef(wanted())
  const rows = shallowRef(shown.value)
  const waiting = shallowRef<readonly T[]>([])
  const isTouching = useFinger()
  const isBusy = () => isTouching() || !!document.querySelector('.v-menu.v-overlay--active')
  const seen = new Set<string>()
  const isOwnDoing = useOwnDoing()
  let showsAtOnce = true
  let lastAnswered = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function put(records: readonly T[], read: ReadonlySet<string>) {
    const there = new Set(records.map(({ _id }) => _id))
    const stays = ({ _id }: T) => there.has(_id) || keepsPlaces() || (read.has(_id) && !isOwnDoing(_id))
    const kept = lastAnswered === question() ? withGone(rows.value.filter(stays), records) : records
    if (!areSame(shown.value, records)) shown.value = records
    if (!areSame(rows.value, kept)) rows.value = kept
    if (isAnswered()) lastAnswered = question()
  }
  async function show() {
    clearTimeout(timer)
    if (!showsAtOnce && isBusy()) return void (timer = setTimeout(show, RETRY_MS))
    const next = wanted()
    const read = place.value ? inSight(place.value) : { cards: [], isBeginning: true }
    const ids = showsAtOnce ? new Set<string>() : idsRead(read)
    const above = comeAbove(next, seen)
    const news = showsAtOnce || above.some(isOwn) ? [] : above
    waiting.value = isPaged() || read.isBeginning || comeBetween(next, news, ids) ? news : []
    const areWaiting = waiting.value.length > 0
    if (!areWaiting && isAnswered()) showsAtOnce = false
    if (!areWaiting && !showsAtOnce) for (const { _id } of next) seen.add(_id)
    // browsers that hold the place themselves would do it twice
    document.documentElement.style.overflowAnchor = 'none'
    put(areWaiting ? withoutNewcomers(shown.value, next, waiting.value, limit()) : next, ids)
    await nextTick()
    for (const [id, top] of read.isBeginning ? [] : read.cards) {
      // another list may have taken the place of the one that was read
      const card = place.value?.querySelector(`[data-id="${id}"]`)
      if (card) {
        scrollBy(0, card.getBoundingClientRect().top - top)
        break
      }
    }
    requestAnimationFrame(() => (document.documentElement.style.overflowAnchor = ''))
  }
  function beginAnew() {
    showsAtOnce = true
    seen.clear()
  }
  const gone = computed(() => {
    const there = new Set(shown.value.map(({ _id }) => _id))
    return new Set(rows.value.flatMap(({ _id }) => (there.has(_id) ? [] : [_id])))
  })
  /** What is no longer there has kept its place for somebody who reads elsewhere by now. */
  function isLeftBehind(): boolean {
    if (keepsPlaces() || !gone.value.size || !place.value) return false
    const read = idsRead(inSight(place.value))
    return [...gone.value].some(id => !read.has(id))
  }
  const scrolled = () => void ((waiting.value.length || isLeftBehind()) && show())
  addEventListener('scroll', scrolled, { passive: true })
  watch([question, limit], beginAnew, { flush: 'sync' })
  watch([wanted, isAnswered], show)
  watch(keepsPlaces, () => (rows.value = shown.value))
  onScopeDispose(() => {
    clearTimeout(timer)
    removeEventListener('scroll', scrolled)
  })
  return {
    shown,
    rows,
    gone,
    waiting,
    letIn() {
      beginAnew()
      void show()
    },
  }
}
