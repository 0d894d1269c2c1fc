import { feedback } from '../../widgets/offers.ts'
import type { MapScreen } from './screen.ts'

/** Follows the device on the map until it is switched off or the page is left. */
export function ownPosition(screen: MapScreen) {
  const { fam, state, library } = screen
  let marker: google.maps.Marker | null = null
  let watch: number | undefined

  function stop(): void {
    state.observeYourPosition = false
    if (watch !== undefined) navigator.geolocation.clearWatch(watch)
    watch = undefined
    if (marker) fam.removeMarker(marker)
    marker = null
  }

  function fail(): void {
    feedback('packages.ui-map.pages.Map_page.feedbacks.handleLocationError', 4000)
    stop()
  }

  const placeOf = ({ coords }: GeolocationPosition) => ({ lat: coords.latitude, lng: coords.longitude })

  function toggle(): void {
    if (state.observeYourPosition) return stop()
    if (!('geolocation' in navigator)) return fail()
    state.observeYourPosition = true
    const look = { path: library.maps.SymbolPath.CIRCLE, scale: 7, strokeWeight: 1, strokeColor: '#ffffff' }
    const mine = fam.addMarker({ icon: { ...look, fillColor: '#3C6BFE', fillOpacity: 1 } })
    marker = mine
    navigator.geolocation.getCurrentPosition(
      found => {
        if (marker !== mine) return
        mine.setPosition(placeOf(found))
        fam.setCenter(placeOf(found))
        fam.setZoom(15)
      },
      () => marker === mine && fail(),
    )
    watch = navigator.geolocation.watchPosition(
      found => mine.setPosition(placeOf(found)),
      failure => console.warn(failure.message),
      { maximumAge: 3000, timeout: 1000, enableHighAccuracy: true },
    )
  }

  screen.onLeave(stop)
  return { toggle }
}
