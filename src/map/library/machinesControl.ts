import type { Place } from '../../core/data/geometry/index.ts'
import { addUnder } from '../../platform/data.ts'
import { BaseControl } from './baseControl.ts'
import { type LatLng, maps } from './maps.ts'

/** A point of a track; the first one of a segment gives its colour. */
export interface TrackPoint extends Place {
  color?: string
}
export type Track = readonly (readonly TrackPoint[])[]
type Clicked = (event: google.maps.MapMouseEvent | null, position: LatLng | null) => void

/** Milliseconds of drawing after which others have their turn; each pause costs a redraw of all that is there. */
const AT_ONCE = 40

interface Look {
  color: string
  arrowSpacing: number
  zIndex: number
}

/** Where machines have driven, with arrows, a start and an end; several tracks at once, each under its id. */
export class MachinesControl extends BaseControl {
  readonly tracks = new Map<string, google.maps.Polyline[]>()
  readonly pointsA = new Map<string, google.maps.Marker>()
  readonly pointsB = new Map<string, google.maps.Marker>()
  /** Drawings that are still running. */
  private readonly running = new Map<string, ReturnType<typeof setTimeout>>()

  renderTrackSingleColor(
    trackId: string,
    track: Track,
    onClick?: Clicked,
    color = '#ffffff',
    arrowSpacing = 100,
    zIndex = 2,
  ): void {
    this.removeTrack(trackId)
    this.addEnds(trackId, track, onClick)
    this.fit(track)
    const clicked = this.clicked(onClick)
    for (const { paths } of linesOf(track, () => color))
      this.addLine(trackId, paths, { color, arrowSpacing, zIndex }, clicked)
  }

  /** A few lines a moment, so that the page stays usable under a long day's track. */
  renderTrackMultiColorRecursive(
    trackId: string,
    track: Track,
    onClick?: Clicked,
    arrowSpacing = 100,
    zIndex = 2,
    withEnds = true,
    /** A track that only changes its colours leaves the view as it is. */
    fits = true,
  ): void {
    this.removeTrack(trackId)
    if (withEnds) this.addEnds(trackId, track, onClick)
    if (fits) this.fit(track)
    const clicked = this.clicked(onClick)
    const lines = linesOf(track, segment => segment[0]?.color ?? '#ffffff')
    const draw = (first: number) => {
      this.running.delete(trackId)
      const begun = performance.now()
      for (let i = first; i < lines.length; i++) {
        const { color, paths } = lines[i]!
        this.addLine(trackId, paths, { color, arrowSpacing, zIndex }, clicked)
        if (performance.now() - begun < AT_ONCE) continue
        this.running.set(
          trackId,
          setTimeout(() => draw(i + 1)),
        )
        return
      }
    }
    draw(0)
  }

  removeTrack(trackId: string): void {
    clearTimeout(this.running.get(trackId))
    this.running.delete(trackId)
    this.map.removeObjects(this.tracks.get(trackId) ?? [])
    this.tracks.delete(trackId)
    for (const ends of [this.pointsA, this.pointsB]) {
      const marker = ends.get(trackId)
      if (marker) this.map.removeMarker(marker)
      ends.delete(trackId)
    }
  }

  removeAllTracks(): void {
    for (const trackId of new Set([...this.tracks.keys(), ...this.running.keys(), ...this.pointsA.keys()]))
      this.removeTrack(trackId)
  }

  override clear(): void {
    this.removeAllTracks()
  }

  private addEnds(trackId: string, track: Track, onClick?: Clicked): void {
    const mark = (label: string, title: string, position?: TrackPoint) => {
      if (!position) return undefined
      const marker = this.map.addMarker({ label, title, position })
      marker.addListener('click', (event: google.maps.MapMouseEvent) => {
        if (!this.map.takesPress(event)) onClick?.(null, marker.getPosition() ?? null)
      })
      return marker
    }
    const start = mark('A', 'Start trasy', track[0]?.[0])
    const end = mark('B', 'Cíl trasy', track.at(-1)?.at(-1))
    if (start) this.pointsA.set(trackId, start)
    if (end) this.pointsB.set(trackId, end)
  }

  private addLine(
    trackId: string,
    paths: Track,
    { color, arrowSpacing, zIndex }: Look,
    clicked: (event: google.maps.MapMouseEvent) => unknown,
  ): void {
    const arrow = { path: maps.SymbolPath.FORWARD_CLOSED_ARROW }
    const polyline = this.map.addPolyline(
      {
        // as they are: a day has thousands of points
        ...(paths.length > 1 ? { paths } : { path: paths[0] as Place[] }),
        strokeColor: color,
        strokeOpacity: 1,
        strokeWeight: 4,
        zIndex,
        icons: [{ icon: arrow, offset: '100%', repeat: `${arrowSpacing}px` }],
      },
      false,
    )
    addUnder(this.tracks, trackId, polyline)
    polyline.addListener('click', clicked)
  }

  /** Who draws around a track clicks on it, too. */
  private clicked(onClick?: Clicked): (event: google.maps.MapMouseEvent) => unknown {
    return event => this.map.takesPress(event) || onClick?.(event, event.latLng)
  }

  private fit(track: Track): void {
    this.map.resetBounds(false)
    for (const segment of track) for (const point of segment) this.map.extendBounds(point)
    this.map.fitBounds(null, false)
  }
}

/**
 * What is drawn as one. A line of the map service has a single path; ours take many, so that a day that changes its
 * colour at each turn is a few lines.
 */
function linesOf(
  track: Track,
  colourOf: (segment: Track[number]) => string,
): readonly { color: string; paths: Track }[] {
  if (!('takesPaths' in maps.Polyline)) return track.map(segment => ({ color: colourOf(segment), paths: [segment] }))
  const colours = new Map<string, Track[number][]>()
  for (const segment of track) {
    const color = colourOf(segment)
    addUnder(colours, color, segment)
  }
  return [...colours].map(([color, paths]) => ({ color, paths }))
}
