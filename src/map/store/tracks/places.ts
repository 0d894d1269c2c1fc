/*
 * Turns a click on a drawn track into a question for the machine's closest record in that drive,
 * and shows the answer in an info window at the clicked place. trackPlaces is set up for one
 * screen and gives a function that takes a drive and returns its click handler. All these handlers
 * share one asking, which is dropped when the screen is left.
 */
import { TracksApi } from '../../../machines/data/tracks.ts'
import type { LoggerRecord } from '../../../machines/data/loggerRecords.ts'
import { latest } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import type { LatLng } from '../../library/maps.ts'
import type { LiveMachines } from '../liveMachines.ts'
import type { MapScreen } from '../screen.ts'

/** The time in which a machine drove a track. */
export interface Driven {
  machine_id: string
  from: Date
  to: Date
}

/** Tells what a machine reported at the place of its track that was clicked. */
export function trackPlaces(screen: MapScreen, { map }: LiveMachines, onFound: (record: LoggerRecord) => void) {
  const { MapComponents } = screen.library
  const asking = latest()
  screen.onLeave(asking.drop)

  return ({ machine_id, from, to }: Driven, movesReplay = true) =>
    async (_event: unknown, position: LatLng | null): Promise<void> => {
      // A click that brings no position asks nothing and changes nothing.
      if (!position) return
      const place = position.toJSON()
      const question = TracksApi.getClosestRecord.call(machine_id, from, to, place.lat, place.lng)
      await asking(question, record => {
        // Only the replay depends on movesReplay; the window below opens either way, as long as
        // there is content for it.
        if (record && movesReplay) onFound(record)
        const content = MapComponents.createRecordInfo(record)
        if (content) map.openInfoWindow(place, content)
      })
      if (asking.state.failure) feedback('packages.ui-map.pages.Map_page.feedbacks.closestRecordQueryFailed', 4000)
    }
}

export type TrackPlaces = ReturnType<typeof trackPlaces>
