import { onBeforeUnmount, onMounted, ref, type Ref } from 'vue'

/** Runs `tick` again and again while it plays; ends with the component. */
export function useFilm(
  period: number,
  tick: () => void,
): { isPlaying: Readonly<Ref<boolean>>; play(): void; halt(): void } {
  const isPlaying = ref(false)
  let timer: ReturnType<typeof setInterval> | undefined
  function halt() {
    clearInterval(timer)
    isPlaying.value = false
  }
  function play() {
    halt()
    isPlaying.value = true
    timer = setInterval(tick, period)
  }
  onBeforeUnmount(halt)
  return { isPlaying, play, halt }
}

const ownKeys = 'input, textarea, select, #map, [role=tablist], [role=listbox], [role=menu], .v-overlay--scroll-blocked'
const steps: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 }

/** The arrow keys turn pictures wherever they don't do anything else. */
export function useArrowKeys(step: (by: number) => void): void {
  function press(event: KeyboardEvent) {
    const by = steps[event.key]
    if (!by || event.defaultPrevented || (event.target as Element).closest(ownKeys)) return
    event.preventDefault()
    step(by)
  }
  onMounted(() => addEventListener('keydown', press))
  onBeforeUnmount(() => removeEventListener('keydown', press))
}

/** Brings a row to the middle of its list, which must be positioned, and leaves all around the list where it is. */
export function scrollToRow(list: HTMLElement | null, index: number): void {
  const row = list?.children[index]
  if (!list || !(row instanceof HTMLElement)) return
  list.scrollTo({
    top: row.offsetTop - (list.clientHeight - row.clientHeight) / 2,
    left: row.offsetLeft - (list.clientWidth - row.clientWidth) / 2,
  })
}
