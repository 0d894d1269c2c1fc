/*
 * Draws and keeps the lines of machines and recorded tracks, and chooses their colours from tables
 * of speeds. One index holds the thin lines and another the wide buffers beneath them, while a
 * separate list holds every shape made here. A line that is removed leaves its index, the list and
 * the map; a stashed one leaves only the index, so it stays visible until all shapes are removed.
 * Buffers have a width in metres, which one shared zoom listener turns into pixels again after
 * each zoom.
 */
import type { Place } from '../../../core/data/geometry/index.ts'
import type { SpeedRow, TrackerRecord } from '../../data/trackers.ts'
import type { LatLngOrPlace } from '../../engine/positions.ts'
import type { ExtGoogleMap } from '../../library/extGoogleMap.ts'
import { type LatLng, maps } from '../../library/maps.ts'

type Line = google.maps.Polyline

const WHITE: SpeedRow[] = [{ speed: 0, color: '#ffffff' }]
const BUFFER_METRES = 3

/**
 * The row of a speed. A speed that equals a row's belongs to that row while a machine drives, and to the row before it
 * in a recorded track. Below the first row there is none.
 */
export function categoryOf(speed: number, rows: readonly SpeedRow[] | undefined, live: boolean): SpeedRow | undefined {
  const table = rows?.length ? rows : WHITE
  // Rows must be in ascending order. With rows at 0, 5 and 10, a speed of 5 gives row 5 live but
  // row 0 in a recorded track. At 12 no row is found and the last one applies; a recorded 0 finds
  // index 0, and so has no row.
  const next = table.findIndex(row => (live ? speed < Number(row.speed) : speed <= Number(row.speed)))
  return next < 0 ? table.at(-1) : table[next - 1]
}

/** Pieces of one colour; neighbours share the record where the colour changes, so that the line has no gaps. */
export function segmentsOf<T extends TrackerRecord>(records: readonly T[], rows?: readonly SpeedRow[]) {
  const segments: { color: string | undefined; records: T[] }[] = []
  for (const record of records) {
    const color = categoryOf(speedOf(record), rows, false)?.color
    const current = segments.at(-1)
    // The record joins the current piece before its colour is compared. Records coloured red, red,
    // blue become a red piece of three and a blue one that starts with the third.
    current?.records.push(record)
    if (!current || current.color !== color) segments.push({ color, records: [record] })
  }
  return segments
}

/** Records hold speeds as numbers or as texts with a comma. */
export const speedOf = ({ speed }: TrackerRecord): number => Number(String(speed ?? 0).replace(',', '.')) || 0

export const placeOf = ({ lat, lng }: TrackerRecord): Place => ({ lat: lat ?? 0, lng: lng ?? 0 })

/** Where machines drive and have driven, with the width that they work along. */
export class TrackMap {
  readonly fam: ExtGoogleMap
  readonly map: google.maps.Map
  polyLines: Record<string, Line> = {}
  polyLinesBuffers: Record<string, Line> = {}
  /**
   * One width for all buffers: setting it for one machine restyles that buffer at once and the
   * others at the next zoom.
   */
  polylineWidth = 1
  /** Told a machine's way whenever it has grown. */
  onPathChanged: ((path: google.maps.MVCArray<LatLng>) => void) | null = null
  private registeredShapes: Line[] = []
  private zoomed: google.maps.MapsEventListener | null = null

  constructor(fam: ExtGoogleMap) {
    this.fam = fam
    this.map = fam.map
  }

  startPolyline(
    machineId: string,
    first?: TrackerRecord | null,
    path?: LatLngOrPlace[] | null,
    strokeColor = '#ffffff',
    arrowSpacing = 200,
  ): Line {
    this.removePolyline(machineId)
    const line = this.line({ strokeColor, strokeOpacity: 0.95, path: path ?? [], ...arrows(arrowSpacing) })
    this.polyLines[machineId] = line
    // Goes through addToPolyline so that onPathChanged hears of the new line; a path given alone
    // is not reported.
    if (first) this.addToPolyline(machineId, first)
    return line
  }

  renderColorCodedPolyline(
    trackId: string,
    records: readonly TrackerRecord[],
    onClick?: (() => void) | null,
    rows: readonly SpeedRow[] = WHITE,
    arrowSpacing = 200,
  ): void {
    this.removePolyline(trackId)
    segmentsOf(records, rows).forEach(({ color, records }, i) => {
      const look = { strokeOpacity: 1, path: records.map(placeOf), ...arrows(arrowSpacing) }
      // Without a row the colour is left out altogether, so the map library's default applies.
      const line = this.line({ ...look, ...(color && { strokeColor: color }) })
      this.removePolyline(`${trackId}_${i}`)
      // Pieces are stored as the track's id with a running number, such as "a_0" and "a_1", so the
      // bare id does not find them.
      this.polyLines[`${trackId}_${i}`] = line
      if (onClick) line.addListener('click', onClick)
    })
  }

  startPolylineBuffer(machineId: string, path?: readonly TrackerRecord[] | null): Line {
    this.removePolylineBuffer(machineId)
    const line = this.line({ strokeColor: '#039bdd', strokeOpacity: 0.4, zIndex: 100, path: (path ?? []).map(placeOf) })
    this.polyLinesBuffers[machineId] = line
    // Added once, with the first buffer. It reads the index on each zoom, so buffers started later
    // are included.
    this.zoomed ??= this.map.addListener('zoom_changed', () => {
      for (const id of Object.keys(this.polyLinesBuffers)) this.recalcPolylineWidth(id)
    })
    this.setPolylineWidthMeters(machineId, BUFFER_METRES)
    return line
  }

  recalcPolylineWidth(machineId: string): void {
    // The result is in pixels in spite of its name. At latitude 49, 3 metres are about 7.7 pixels
    // at zoom 18, drawn as 8; at zoom 14 they are about 0.5, and the minimum of 2 applies.
    const metres = this.polylineWidth * this.getPixelsPerMeter(this.fam.getZoom())
    this.polyLinesBuffers[machineId]?.setOptions({ strokeWeight: Math.max(2, Math.round(metres)) })
  }

  setPolylineWidthMeters(machineId: string, metres: number): void {
    this.polylineWidth = metres
    this.recalcPolylineWidth(machineId)
  }

  getPixelsPerMeter(zoom: number): number {
    // The Mercator map stretches with latitude, so the length of the equator is reduced to that of
    // the parallel through the map's centre. The whole parallel spans 256 pixels at zoom 0 and
    // doubles with each level.
    const around = 40_075_016.686 * Math.cos((this.fam.getCenter().lat * Math.PI) / 180)
    return (256 * 2 ** zoom) / around
  }

  addToPolyline(machineId: string, position: TrackerRecord): void {
    const path = this.polyLines[machineId]?.getPath()
    // Pushing into the line's own path makes the map redraw it; without a line for this machine
    // nothing happens.
    path?.push(new maps.LatLng(placeOf(position)))
    if (path) this.onPathChanged?.(path)
  }

  addToPolylineBuffer(machineId: string, position: TrackerRecord): void {
    this.polyLinesBuffers[machineId]?.getPath().push(new maps.LatLng(placeOf(position)))
  }

  isPolylineRendered = (machineId: string): boolean => machineId in this.polyLines
  isPolylineBufferRendered = (machineId: string): boolean => machineId in this.polyLinesBuffers

  removePolyline(machineId: string): void {
    this.take(this.polyLines, machineId)
  }

  removePolylineBuffer(machineId: string): void {
    this.take(this.polyLinesBuffers, machineId)
  }

  /** What has been driven stays on the map; the next position begins another line. */
  stashPolyline(machineId: string): void {
    delete this.polyLines[machineId]
  }

  /** Without a fix a unit repeats its last place, or says the middle of the sea. */
  shouldLocationBeRenderedInLine({ lat, lng, gps }: TrackerRecord): boolean {
    // Four satellites are enough and three are not; a record that gives no count passes. A
    // coordinate of 0 is refused, which is also what placeOf makes of a missing one.
    return !!lat && !!lng && (gps?.sat_count === undefined || gps.sat_count > 3)
  }

  registerShape(shape: Line): void {
    this.registeredShapes.push(shape)
    this.fam.registerMapObject(shape, false)
  }

  removeAllRegisteredShapes(): void {
    // The splice empties the list and hands over its former content in one step, stashed lines
    // included.
    this.fam.removeObjects(this.registeredShapes.splice(0))
    this.polyLines = {}
    this.polyLinesBuffers = {}
    this.zoomed?.remove()
    // Cleared so that the next buffer adds a zoom listener again.
    this.zoomed = null
  }

  private line(options: google.maps.PolylineOptions): Line {
    // The given options override the default width and depth, but the map comes last and cannot be
    // replaced.
    const line = new maps.Polyline({ strokeWeight: 2, zIndex: 105, ...options, map: this.map })
    this.registerShape(line)
    return line
  }

  private take(lines: Record<string, Line>, id: string): void {
    const line = lines[id]
    if (!line) return
    this.fam.removeObjects([line])
    // Without this the list would hold on to removed lines and hand them over for removal a second
    // time.
    this.registeredShapes = this.registeredShapes.filter(other => other !== line)
    delete lines[id]
  }
}

/**
 * The spacing is in screen pixels, so a line shows more arrows as the map is zoomed in.
 */
const arrows = (spacing: number): google.maps.PolylineOptions => ({
  icons: [{ icon: { path: maps.SymbolPath.FORWARD_CLOSED_ARROW }, offset: '100%', repeat: `${spacing}px` }],
})
