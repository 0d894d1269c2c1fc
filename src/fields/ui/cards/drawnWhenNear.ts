import { onBeforeUnmount, onMounted, type Ref, ref } from 'vue'
import { inItsFrame } from '../../../widgets/offers.ts'

/** Drawn before it is seen. */
const AHEAD = '600px'

const places = new Map<Element, { show: () => void; takeBack?: () => void }>()
let observer: IntersectionObserver | undefined

function look(entries: readonly IntersectionObserverEntry[]): void {
  for (const { target, isIntersecting } of entries) {
    const place = places.get(target)
    // whoever has scrolled past leaves nothing to be drawn behind him
    place?.takeBack?.()
    if (place && isIntersecting) place.takeBack = inItsFrame(place.show)
  }
}

function forget(element: Element): void {
  observer?.unobserve(element)
  places.get(element)?.takeBack?.()
  places.delete(element)
}

// paper has what nobody has come near to
const showAll = () => [...places.values()].forEach(({ show }) => show())

/** Tells when somebody comes near the element, which only keeps its place until then. */
export function useSight(place: Readonly<Ref<Element | null>>): Readonly<Ref<boolean>> {
  const seen = ref(false)
  onMounted(() => {
    const element = place.value!
    if (!observer) {
      observer = new IntersectionObserver(look, { rootMargin: AHEAD, scrollMargin: AHEAD })
      addEventListener('beforeprint', showAll)
    }
    places.set(element, {
      show() {
        forget(element)
        seen.value = true
      },
    })
    observer.observe(element)
    onBeforeUnmount(() => forget(element))
  })
  return seen
}
