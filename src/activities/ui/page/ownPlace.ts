import { computed, onMounted, ref, shallowRef } from 'vue'
import { connected, failureText } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { ActivitiesApi } from '../../data/activities.ts'
import type { FieldThere } from '../../data/questions.ts'

/** Metres; a computer that knows its place by its network alone may be in another village. */
const EXACT = 100
const ask = () =>
  new Promise<GeolocationPosition>((resolve, reject) =>
    navigator.geolocation.getCurrentPosition(resolve, reject, { enableHighAccuracy: true, timeout: 10_000 }),
  )

/**
 * The field that the phone stands on. Whoever has let the program know his place finds it without a tap; others are
 * offered it.
 */
export function useOwnPlace(isWanted: () => boolean, take: (field: FieldThere, isAskedFor: boolean) => void) {
  const isOffered = ref(false)
  const searching = ref(false)
  const found = shallowRef<FieldThere>()

  async function look(): Promise<FieldThere | undefined> {
    const { coords } = await ask()
    if (coords.accuracy > EXACT) return undefined
    return ActivitiesApi.getFieldAt.call({ lat: coords.latitude, lng: coords.longitude })
  }
  function put(field: FieldThere | undefined, isAskedFor: boolean): boolean {
    if (!field || !isWanted()) return false
    found.value = field
    isOffered.value = false
    take(field, isAskedFor)
    return true
  }

  async function find(): Promise<void> {
    searching.value = true
    try {
      if (!put(await look(), true)) feedback('activities.steps.nowhere', 5000)
    } catch (failure) {
      const isRefused = failure instanceof GeolocationPositionError
      feedback(isRefused ? 'activities.steps.placeUnknown' : failureText(failure), 5000)
    } finally {
      searching.value = false
    }
  }

  onMounted(async () => {
    // it is there on secure pages alone
    if (!isWanted() || !('geolocation' in navigator) || !window.isSecureContext) return
    const { state } = await navigator.permissions.query({ name: 'geolocation' })
    isOffered.value = state !== 'denied'
    if (state === 'granted')
      await look().then(
        field => put(field, false),
        () => undefined,
      )
  })
  // the server knows the outlines, and whoever has no signal would wait for it
  return { isOffered: computed(() => isOffered.value && connected()), searching, found, find }
}
