/*
 * Shows one track closely and moves a marker along it for the replay. Opening first closes what
 * was open, then asks for the track and its telematics at the same time; the track is drawn as
 * soon as it comes. `state` is what the bar displays, while `track` and `driven` are kept beside
 * it so that a new threshold can redraw without asking the server again.
 */
import { shallowReactive } from 'vue'
import { colorTracksBySpeed, type SpeedCategory } from '../../../core/data/tracks/index.ts'
import { type TelematicsSample, type Track, TracksApi } from '../../../machines/data/tracks.ts'
import type { MachineTrack } from '../../../machines/store/tracks/track.ts'
import { failureText, latest } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { Machines } from '../../data/trackers.ts'
import type { LiveMachines } from '../liveMachines.ts'
import type { MapScreen } from '../screen.ts'
import { isOld } from './look.ts'
import type { Driven, TrackPlaces } from './places.ts'
import type { ReplayRecord } from './replay.ts'

/**
 * One fixed id is enough, as no more than one track is open at a time.
 */
const SELECTED = 'selectedTrack'

/**
 * A function, so that opening and closing start from a fresh set of values; closing copies it over
 * the state and so forgets the threshold too.
 */
const atStart = () => ({
  activity: undefined as MachineTrack | undefined,
  /** km/h; above it the track is red, below it green. */
  speedThreshold: null as number | null,
  replayData: null as ReplayRecord[] | null,
  telematicsSpeed: undefined as TelematicsSample[] | undefined,
  telematicsLoading: false,
})

/** The one track that is looked at closely: by its speeds, its graphs and its replay. */
export function openedTrack(screen: MapScreen, { map }: LiveMachines, placesOf: TrackPlaces) {
  const lines = screen.fam.getMachinesControl()
  const state = shallowReactive(atStart())
  // Two separate askers, so that the request for the graphs doesn't take the place of the one for
  // the track.
  const asking = latest()
  const askingGraphs = latest()
  let track: Track = []
  let driven: Driven | undefined

  async function open(work: MachineTrack, of: Driven): Promise<void> {
    // Must come before the lines below, since it empties `driven` and the state that they fill.
    close()
    driven = of
    Object.assign(state, { activity: work, telematicsLoading: true })
    if (isOld(of.from)) feedback('packages.ui-map.pages.Map_page.feedbacks.loadingData', 5000)
    // Started here but awaited only at the end, so the graphs don't wait for the track.
    const graphs = askingGraphs(
      TracksApi.getTrackTelematics.call(work._id),
      samples => (state.telematicsSpeed = samples),
    )
    await asking(TracksApi.getTrackById.call(work._id, false), found => {
      if (!found) return feedback('packages.ui-map.pages.Map_page.feedbacks.machineTrackDataNotFound', 4000)
      if (!found[0]?.[0]) return feedback('packages.ui-map.pages.Map_page.feedbacks.noMachineTrackRecord2', 4000)
      track = found
      state.replayData = track.flat()
      const type = Machines.findOne(of.machine_id)?.type ?? 'tractor'
      map.renderMarker2(found[0][0], map.createIcon({ type }, { noLegend: true, color: 'grey' }))
      // a field that is worked out from the track is often drawn from where the machine stands
      map.marker?.addListener('click', (click: google.maps.MapMouseEvent) => {
        if (screen.fam.takesClicks) screen.fam.passClick(click)
      })
      draw()
    })
    // Another track may have been opened during the wait, or this one closed; its messages and its
    // loading state then concern nobody.
    if (state.activity !== work) return
    if (asking.state.failure) feedback(failureText(asking.state.failure), 4000)
    await graphs
    if (state.activity === work) state.telematicsLoading = false
  }

  /** In the colours of the machine's speeds, or of the two sides of the threshold. */
  function draw(isFirst = true): void {
    if (!driven || !track.length) return
    const { speed_categories, track_arrow_spacing } = Machines.findOne(driven.machine_id) ?? {}
    // Without a threshold the machine's own categories count. If it has none, or an empty list,
    // undefined is passed on.
    const colours = state.speedThreshold ? sidesOf(state.speedThreshold) : speed_categories
    const coloured = colorTracksBySpeed(track, colours?.length ? colours : undefined)
    const clicked = placesOf(driven)
    lines.renderTrackMultiColorRecursive(SELECTED, coloured, clicked, track_arrow_spacing, 3, true, isFirst)
  }

  function setThreshold(speed: number | null): void {
    if (speed === state.speedThreshold) return
    state.speedThreshold = speed
    draw(false)
  }

  function close(): void {
    // Both requests are dropped first, so that a late answer can't draw a track that was closed.
    asking.drop()
    askingGraphs.drop()
    track = []
    driven = undefined
    lines.removeTrack(SELECTED)
    map.removeMarker()
    map.closeInfoWindow()
    Object.assign(state, atStart())
  }

  function replay(position: number): void {
    // Positions past the end begin again: with 100 points, position 250 shows point 50. Before a
    // track has come there is no point, and nothing moves.
    const point = state.replayData?.[position % state.replayData.length]
    if (point) map.moveMarker(point)
  }

  screen.onLeave(close)
  return { state, open, close, setThreshold, replay, points: (): ReplayRecord[] => track.flat() }
}

/**
 * A threshold of 12 gives green from 0 and red from 12.
 */
const sidesOf = (speed: number): SpeedCategory[] => [
  { speed: 0, color: '#00ff00' },
  { speed, color: '#ff0000' },
]
