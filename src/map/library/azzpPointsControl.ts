/*
 * Shows soil sampling points from a registry answer as markers, each with a window that lists its
 * samplings. addAzzpPoints walks the nested answer through listOf, skips points without samplings
 * and gives the rest to addPoint, which builds the window's content at once. The markers are kept
 * in `points`, through which they get new icons when the zoom changes and are removed together.
 */
import { FieldHelpers } from '../../core/data/fieldHelpers.ts'
import type { Place } from '../../core/data/geometry/index.ts'
import { AzzpPointsHelper } from '../../eagri/data/codeLists/index.ts'
import { BaseControl } from './baseControl.ts'
import { dotIcon } from './dotIcon.ts'
import { element } from './elements.ts'
import type { ExtGoogleMap } from './extGoogleMap.ts'
import { GoogleGeoJson } from './googleGeoJson.ts'

/** The registry gives one thing alone, or several in a list. */
type OneOrMore<T> = T | readonly T[] | null | undefined

interface Result {
  FAKTOR?: string
  HODNOTA?: string | number
  MJ?: string
  HODNOCENI?: string
}
interface Sampling {
  DATUM?: string
  KULTURA?: string | number
  VYSLEDKY?: { MERENI?: OneOrMore<Result> } | null
}
interface SoilPoint {
  geometry: Place
  DRUHPUDY?: string
  MERENI?: OneOrMore<Sampling>
}
export interface AzzpAnswer {
  item?: { ZAVAZEK?: { PUDNIBLOK?: OneOrMore<{ AZPBOD?: OneOrMore<SoilPoint> }> } }
}

/**
 * Lets the callers loop without asking which form came: null or undefined gives [], a list stays
 * itself, and a single object becomes a list of one.
 */
const listOf = <T>(given: OneOrMore<T>): readonly T[] =>
  given === null || given === undefined ? [] : Array.isArray(given) ? (given as readonly T[]) : [given as T]

/** On a view of the whole farm large ones would cover its fields. */
const CLOSE = 14
/**
 * The smaller scale and stroke are spread last, so they replace those of dotIcon. At zoom 13 they
 * apply; at 14 the condition is false and spreads nothing.
 */
const dotAt = (zoom: number) => ({ ...dotIcon('#fdd835'), ...(zoom < CLOSE && { scale: 3, strokeWeight: 1 }) })

/** Places where the state has tested the soil, with what it has found. */
export class AzzpPointsControl extends BaseControl {
  points: google.maps.Marker[] = []
  private wasClose = false

  constructor(map: ExtGoogleMap) {
    super(map)
    map.map.addListener('zoom_changed', () => {
      const isClose = map.getZoom() >= CLOSE
      if (isClose === this.wasClose) return
      this.wasClose = isClose
      for (const point of this.points) point.setIcon(dotAt(map.getZoom()))
    })
  }

  addAzzpPoints(answer: AzzpAnswer): void {
    // A missing link anywhere in the chain ends as an empty list, so an answer without blocks
    // draws nothing. New points join those already shown; call removeAllAzzpPoints first to
    // replace them.
    const blocks = listOf(answer.item?.ZAVAZEK?.PUDNIBLOK)
    for (const point of blocks.flatMap(block => listOf(block.AZPBOD)))
      if (listOf(point.MERENI).length) this.addPoint(point)
  }

  removeAllAzzpPoints(): void {
    this.map.removeObjects(this.points)
    this.points = []
  }

  override clear(): void {
    this.removeAllAzzpPoints()
  }

  private addPoint(point: SoilPoint): void {
    const { lat, lng } = point.geometry
    // names of fields hang in their middle too, and take clicks
    const options = { icon: dotAt(this.map.getZoom()), map: this.map.map, zIndex: 2000 }
    // GeoJSON puts longitude first, while `geometry` has named fields, hence the turned order.
    const marker = GoogleGeoJson({ type: 'Point', coordinates: [lng, lat] }, options) as google.maps.Marker
    const window = this.map.createInfoWindow(contentOf(point))
    this.map.attach(marker, window)
    marker.addListener('click', (event: google.maps.MapMouseEvent) => {
      // A press that the map takes for itself must not open the window too.
      if (this.map.takesPress(event)) return
      window.setPosition(event.latLng)
      window.open({ map: this.map.map, anchor: marker })
    })
    this.map.registerMapObject(marker, false)
    this.points.push(marker)
  }
}

function contentOf({ DRUHPUDY, MERENI }: SoilPoint): HTMLElement {
  const heads = ['Datum odběru', 'Kultura', 'Naměřené hodnoty'].map(text => element('th', {}, text))
  const rows = listOf(MERENI).map(({ DATUM, KULTURA, VYSLEDKY }) =>
    element(
      'tr',
      {},
      element('td', {}, DATUM && FieldHelpers.formatDate(DATUM)),
      element('td', {}, KULTURA && AzzpPointsHelper.getCulture(KULTURA)),
      element('td', {}, resultsTable(listOf(VYSLEDKY?.MERENI))),
    ),
  )
  return element(
    'div',
    { className: 'orv-map-window' },
    element('h3', {}, 'AZZP'),
    element('p', {}, `Druh půdy: ${DRUHPUDY ? AzzpPointsHelper.getTypeOfLAnd(DRUHPUDY) : ''}`),
    element('b', {}, 'Výsledky měření'),
    element('table', { className: 'orv-samples' }, element('tr', {}, ...heads), ...rows),
  )
}

function resultsTable(results: readonly Result[]): HTMLElement | null {
  // A list may hold empty entries, and taking fields out of null would throw below. With nothing
  // left the result is null instead of a table without rows.
  const filled = results.filter(Boolean)
  if (!filled.length) return null
  return element(
    'table',
    {},
    ...filled.map(({ FAKTOR, HODNOTA, MJ, HODNOCENI }) => {
      const rating = HODNOCENI && AzzpPointsHelper.getRating(HODNOCENI, FAKTOR)
      // Written with a decimal comma: 6.5 becomes "6,5".
      const value = HODNOTA && String(HODNOTA).replace('.', ',')
      return element('tr', {}, ...[FAKTOR, value, MJ, rating].map(text => element('td', {}, text)))
    }),
  )
}
