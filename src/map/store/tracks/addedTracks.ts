/*
 * Puts single tracks on the map and takes them off again by one switch, `toggle`. The map `added`
 * is the state that the rest works on: an id goes in with an empty list before the server is asked
 * and gets its points once the track is drawn. Whether the id is still there decides if an answer
 * may be drawn or a failure told.
 */
import { shallowReactive } from 'vue'
import { TracksApi } from '../../../machines/data/tracks.ts'
import { failureText } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { Machines } from '../../data/trackers.ts'
import type { MapScreen } from '../screen.ts'
import { lookOf } from './look.ts'
import type { Driven, TrackPlaces } from './places.ts'
import type { ReplayRecord } from './replay.ts'

/** Single tracks that the user lays on the map beside each other. */
export function addedTracks(screen: MapScreen, placesOf: TrackPlaces) {
  const lines = screen.fam.getMachinesControl()
  /** What each has drawn; nothing while it is on its way. */
  const added = shallowReactive(new Map<string, ReplayRecord[]>())
  // False once the user has taken the track off or the screen isn't open, so a late answer is
  // dropped without a message.
  const isWanted = (trackId: string) => screen.isOpen() && added.has(trackId)

  function remove(trackId: string): void {
    lines.removeTrack(trackId)
    added.delete(trackId)
  }

  /** A track that can't be shown is not ticked any longer. */
  function refuse(trackId: string, reason: string): void {
    if (!isWanted(trackId)) return
    remove(trackId)
    feedback(reason, 4000)
  }

  async function toggle(trackId: string, driven: Driven): Promise<void> {
    if (added.has(trackId)) return remove(trackId)
    // Set before the request, so that the tick shows at once and a second click while loading
    // takes the track off.
    added.set(trackId, [])
    try {
      const track = await TracksApi.getTrackById.call(trackId, false)
      if (!track) return refuse(trackId, 'packages.ui-map.pages.Map_page.feedbacks.machineTrackDataNotFound')
      // A track is a list of lines; without a first point in the first line there is nothing to
      // draw.
      if (!track[0]?.[0]) return refuse(trackId, 'packages.ui-map.pages.Map_page.feedbacks.noMachineTrackRecord2')
      if (!isWanted(trackId)) return
      const { color, spacing } = lookOf(Machines.findOne(driven.machine_id))
      lines.renderTrackSingleColor(trackId, track, placesOf(driven, false), color, spacing)
      added.set(trackId, track.flat())
    } catch (failure) {
      refuse(trackId, failureText(failure))
    }
  }

  return {
    ids: (): string[] => [...added.keys()],
    toggle,
    clear: () => [...added.keys()].forEach(remove),
    points: (): ReplayRecord[] => [...added.values()].flat(),
  }
}
