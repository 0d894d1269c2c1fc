import { shallowReactive } from 'vue'
import type { Track } from '../../../machines/data/tracks.ts'
import { TracksApi } from '../../../machines/data/tracks.ts'
import { failureText } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { Machines } from '../../data/trackers.ts'
import type { MapScreen } from '../screen.ts'
import { loadPeriod, type TracksQuestion } from './loadPeriod.ts'
import { lookOf } from './look.ts'
import type { TrackPlaces } from './places.ts'
import { inOrder, type ReplayRecord, pointAt, timeOf } from './replay.ts'

/** Where the machines of a search have driven in its whole period: drawn, and replayed all at once. */
export function periodTracks(screen: MapScreen, placesOf: TrackPlaces) {
  const { fam } = screen
  const lines = fam.getMachinesControl()
  const markers = fam.getMarkersControl()
  const state = shallowReactive({
    /** A search is on its way that can be cancelled. */
    canCancelSearch: false,
    /** Percent. */
    machineTrackMapLoadingProgress: 0,
    /** What all machines have reported, in order. */
    tracksReplayData: [] as ReplayRecord[],
  })
  const ways = new Map<string, ReplayRecord[]>()
  /** The search that runs; what an older one still brings is not wanted any more. */
  let running: object | null = null
  let frame = 0

  function take(period: TracksQuestion, machineId: string, track: Track, failure?: unknown): void {
    const machine = Machines.findOne(machineId)
    const machine_id = machine?.name ?? ''
    if (failure) {
      const told = { machine_id, reason: failureText(failure) }
      feedback('packages.ui-map.pages.Map_page.feedbacks.failedLoadingMachineInfo', 4000, told)
    }
    if (!track.length) {
      if (!failure && state.canCancelSearch)
        feedback('packages.ui-map.pages.Map_page.feedbacks.noMachineTrackRecord', 4000, { machine_id })
      return
    }
    const { color, spacing } = lookOf(machine)
    const clicked = placesOf({ machine_id: machineId, from: period.from, to: period.to })
    lines.renderTrackSingleColor(machineId, track, clicked, color, spacing)
    ways.set(machineId, track.flat())
    state.tracksReplayData = inOrder(ways.values())
    showAll()
  }

  /** Each drawing shows itself alone; people look for all that they have searched. */
  function showAll(): void {
    if (ways.size < 2) return
    fam.resetBounds(false)
    for (const way of ways.values()) for (const point of way) fam.extendBounds(point)
    fam.fitBounds(null, false)
  }

  async function load(period: TracksQuestion): Promise<void> {
    const mine = (running = {})
    const isMine = () => running === mine
    Object.assign(state, { canCancelSearch: true, machineTrackMapLoadingProgress: 0 })
    const { cleverSampling = false } = screen.getMapSettings()
    const thinned = { tolerance: 0.00001, hightQuality: true }
    const nothing = [undefined, undefined, undefined, 0, null] as const
    await loadPeriod(period, {
      load: (id, from, to) => TracksApi.getTrackByRange.call(id, from, to, ...nothing, cleverSampling, thinned),
      take: (id, track, failure) => isMine() && take(period, id, track, failure),
      tell: progress => isMine() && (state.machineTrackMapLoadingProgress = progress),
      goesOn: () => isMine() && state.canCancelSearch,
    })
    if (isMine()) state.canCancelSearch = false
  }

  function endReplay(): void {
    cancelAnimationFrame(frame)
    markers.removeAll()
  }

  function removeLines(): void {
    for (const machineId of ways.keys()) lines.removeTrack(machineId)
  }

  /** Takes all of it off the map, also what is still to come. */
  function clear(): void {
    running = null
    state.canCancelSearch = false
    endReplay()
    removeLines()
    ways.clear()
    state.tracksReplayData = []
  }

  /** A replay tells up to 180 positions a second; the map shows them as often as the screen is drawn. */
  function replay(position: number): void {
    const all = state.tracksReplayData
    const point = all[position % all.length]
    cancelAnimationFrame(frame)
    if (point) frame = requestAnimationFrame(() => showAt(timeOf(point)))
  }

  function showAt(time: number): void {
    for (const [machineId, way] of ways) {
      const id = `tracksReplay${machineId}`
      const point = pointAt(way, time)
      const machine = Machines.findOne(machineId)
      if (!point || !machine) markers.remove(id)
      else if (markers.isRendered(id)) markers.move(id, point, machine)
      else markers.addFocusedMarker(id, point, machine)
    }
  }

  screen.onLeave(clear)
  return {
    state,
    load,
    /** What has come of the machine that is being loaded is drawn. */
    cancelSearch: () => void (state.canCancelSearch = false),
    removeLines,
    clear,
    replay,
    endReplay,
    points: (): ReplayRecord[] => [...ways.values()].flat(),
  }
}
