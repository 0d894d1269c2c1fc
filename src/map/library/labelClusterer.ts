import Supercluster from 'supercluster'
import type { Place } from '../../core/data/geometry/index.ts'
import { maps } from './maps.ts'
import { svgAddress } from './textIcons.ts'

interface Label {
  marker: google.maps.Marker
}

/** Pixels within which labels would cover one another, from top to bottom; they are wider than high. */
const radius = 44
/** What is this much wider is grouped as if it were a square. */
const FLAT = 0.4
/** Pixels within which one pin hides another. */
const HIDDEN = 8
const CLOSEST = 22

/** What becomes of markers that lie on one another however close one looks. */
interface Piles {
  /** Tells how many of what there are, also of those that a closer look sets apart. */
  icon: (count: number) => google.maps.Icon
  open: (markers: google.maps.Marker[], place: Place) => void
}

/**
 * Shows labels where there is room for them, and a count where there is none. Only what lies in view is on the map: a
 * large farm has thousands.
 */
export class LabelClusterer {
  private readonly map: google.maps.Map
  private readonly maxZoom: number
  private index!: Supercluster<Label>
  /** Takes over where labels are shown one by one. */
  private piles: Supercluster<Label> | undefined
  private readonly piled: Piles | undefined
  /** Stays in sight, whatever lies around it. */
  private apart: google.maps.Marker | undefined
  private readonly listener: google.maps.MapsEventListener
  private readonly shown = new Map<string, google.maps.Marker>()
  private readonly passes: (event: google.maps.MapMouseEvent) => boolean
  private waiting = 0
  /** Up to where, and at which zoom, labels are shown. */
  private covered: { box: google.maps.LatLngBounds; zoom: number } | null = null

  /**
   * `passes` tells whether a click on a count was meant for something else. With `piled`, markers that hide one another are
   * counted at every zoom, and a press hands them over.
   */
  constructor(
    map: google.maps.Map,
    markers: Iterable<google.maps.Marker>,
    passes: (event: google.maps.MapMouseEvent) => boolean,
    maxZoom = 16,
    piled?: Piles,
  ) {
    this.map = map
    this.passes = passes
    this.maxZoom = maxZoom
    this.piled = piled
    this.load(markers)
    this.listener = map.addListener('bounds_changed', () => this.refresh())
  }

  /** These in place of the former ones; what stands where it stood is not touched. */
  load(markers: Iterable<google.maps.Marker>, apart?: google.maps.Marker): void {
    this.apart = apart
    this.index = new Supercluster<Label>({ radius, maxZoom: this.maxZoom, extent: 256 })
    const points = [...markers].flatMap(marker => {
      const place = marker.getPosition()
      if (!place || marker === apart) return []
      const geometry = { type: 'Point' as const, coordinates: [place.lng() * FLAT, place.lat()] }
      return [{ type: 'Feature' as const, properties: { marker }, geometry }]
    })
    this.index.load(points)
    if (this.piled) {
      const close = { radius: HIDDEN, minZoom: this.maxZoom + 1, maxZoom: CLOSEST, extent: 256 }
      this.piles = new Supercluster<Label>(close).load(points)
    }
    this.covered = null
    this.refresh()
  }

  /** Takes all labels off the map. */
  clearMarkers(): void {
    cancelAnimationFrame(this.waiting)
    this.listener.remove()
    for (const marker of this.shown.values()) marker.setMap(null)
    this.shown.clear()
  }

  private refresh(): void {
    cancelAnimationFrame(this.waiting)
    this.waiting = requestAnimationFrame(() => this.show())
  }

  private show(): void {
    const view = this.map.getBounds()
    const zoom = Math.floor(this.map.getZoom() ?? 0)
    if (!view) return
    const isCovered = [view.getNorthEast(), view.getSouthWest()].every(corner => this.covered?.box.contains(corner))
    if (isCovered && this.covered?.zoom === zoom) return
    const { west, south, east, north } = view.toJSON()
    const [wide, high] = [(east - west) / 4, (north - south) / 4]
    const box: [number, number, number, number] = [west - wide, south - high, east + wide, north + high]
    this.covered = {
      box: new maps.LatLngBounds({ lat: box[1], lng: box[0] }, { lat: box[3], lng: box[2] }),
      zoom,
    }
    const wanted = new Map<string, () => google.maps.Marker>()
    const { apart } = this
    if (apart) wanted.set(idOf(apart), () => apart)
    const index = (zoom > this.maxZoom && this.piles) || this.index
    for (const { properties, geometry } of index.getClusters([box[0] * FLAT, box[1], box[2] * FLAT, box[3]], zoom)) {
      if ('cluster' in properties) {
        const { cluster_id, point_count } = properties
        const [lng = 0, lat = 0] = geometry.coordinates
        const place = { lat, lng: lng / FLAT }
        // those of a pile are named when it is pressed
        const members =
          index === this.piles && index.getLeaves(cluster_id, Infinity).map(leaf => leaf.properties.marker)
        const key = members ? members.map(idOf).sort().join() : String(point_count)
        wanted.set(`${key} at ${lat} ${lng}`, () =>
          members ? this.pileMarker(members, place) : this.clusterMarker(cluster_id, point_count, place),
        )
      } else wanted.set(idOf(properties.marker), () => properties.marker)
    }
    for (const [key, marker] of this.shown) {
      if (wanted.has(key)) continue
      marker.setMap(null)
      this.shown.delete(key)
    }
    for (const [key, make] of wanted) {
      if (this.shown.has(key)) continue
      const marker = make()
      marker.setMap(this.map)
      this.shown.set(key, marker)
    }
  }

  private iconOf(count: number): google.maps.Icon {
    return this.piled?.icon(count) ?? countIcon(count)
  }

  private pileMarker(markers: google.maps.Marker[], position: Place): google.maps.Marker {
    const { length } = markers
    const marker = new maps.Marker({ position, icon: this.iconOf(length), title: String(length), zIndex: 300 })
    marker.addListener('click', (event: google.maps.MapMouseEvent) => {
      if (!this.passes(event)) this.piled?.open(markers, position)
    })
    return marker
  }

  private clusterMarker(id: number, count: number, position: Place): google.maps.Marker {
    const marker = new maps.Marker({ position, icon: this.iconOf(count), title: String(count) })
    // asked now: the number means nothing once others are grouped
    const zoom = Math.min(17, this.index.getClusterExpansionZoom(id))
    marker.addListener('click', (event: google.maps.MapMouseEvent) => {
      if (this.passes(event)) return
      this.map.setCenter(position)
      this.map.setZoom(zoom)
    })
    return marker
  }
}

const ids = new WeakMap<google.maps.Marker, string>()
let lastId = 0

function idOf(marker: google.maps.Marker): string {
  const known = ids.get(marker) ?? `label ${++lastId}`
  ids.set(marker, known)
  return known
}

function countIcon(count: number): google.maps.Icon {
  const size = count < 10 ? 26 : count < 100 ? 32 : 40
  const half = size / 2
  const markup =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}">` +
    `<circle cx="${half}" cy="${half}" r="${half - 2}" fill="#23201b" fill-opacity="0.72" stroke="white" stroke-width="2"/>` +
    `<text x="${half}" y="${half + 5}" text-anchor="middle" font-family="sans-serif" font-size="13" font-weight="700" fill="white">${count}</text></svg>`
  return { url: svgAddress(markup), anchor: new maps.Point(half, half) }
}
