/*
 * Shows the device's place as two markers that one toggle puts up and takes away. A single request
 * centres the map, while a running watch only moves the markers, so the map can be panned
 * meanwhile. `marks` also tells which run is current, so a late answer to the single request is
 * dropped.
 */
import { feedback } from '../../widgets/offers.ts'
import type { MapScreen } from './screen.ts'

/** Follows the device on the map until it is switched off or the page is left. */
export function ownPosition(screen: MapScreen) {
  const { fam, state, library } = screen
  let marks: google.maps.Marker[] = []
  let watch: number | undefined

  // Can run when nothing is being followed, as it does on leaving the page: there is then no watch
  // to clear and no marker to remove.
  function stop(): void {
    state.observeYourPosition = false
    if (watch !== undefined) navigator.geolocation.clearWatch(watch)
    watch = undefined
    for (const mark of marks) fam.removeMarker(mark)
    marks = []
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
    const dot = (scale: number, fillOpacity: number, strokeWeight: number) =>
      fam.addMarker({
        icon: {
          path: library.maps.SymbolPath.CIRCLE,
          scale,
          fillColor: '#3C6BFE',
          fillOpacity,
          strokeColor: '#ffffff',
          strokeWeight,
        },
        clickable: false,
      })
    // with a pale disc around it, as the farm's own points are blue dots too
    const mine = [dot(20, 0.25, 0), dot(7, 1, 1)]
    marks = mine
    const stand = (found: GeolocationPosition) => mine.forEach(mark => mark.setPosition(placeOf(found)))
    navigator.geolocation.getCurrentPosition(
      found => {
        // `stop` puts a new array into `marks`, so this also holds if following was switched off
        // and on again before the answer came.
        if (marks !== mine) return
        stand(found)
        fam.setCenter(placeOf(found))
        fam.setZoom(15)
      },
      () => marks === mine && fail(),
    )
    // A failure here is only logged and following goes on, whereas a failed first request ends it.
    watch = navigator.geolocation.watchPosition(stand, failure => console.warn(failure.message), {
      maximumAge: 3000,
      timeout: 1000,
      enableHighAccuracy: true,
    })
  }

  screen.onLeave(stop)
  return { toggle }
}
