import { findFieldLabelPosition, type Land } from '../../core/data/geometry/index.ts'
import { toLocaleFixed } from '../../core/data/numbers.ts'
import { t } from '../../platform/data.ts'
import { farm, type LabelTexts } from './farm.ts'
import { LabelClusterer } from './labelClusterer.ts'
import { fieldLabelMarkerFactory } from './textIcons.ts'

export const noName = (): string => t('packages.ui-map-lib.controls.FieldControls.noName')

type Clicked = (fieldId: string, event: google.maps.MapMouseEvent) => void
/** Letters of a name that are written on the land; a longer one would lie over the neighbours. */
const LONGEST = 32
/** Fields that the server is asked for at once. */
const batch = 200

/** What is written on the fields, and in groups where it is crowded. */
export class FieldLabels {
  readonly markers = new Map<string, google.maps.Marker>()
  private readonly hidden = new Set<string>()
  private readonly map: google.maps.Map
  private readonly clicked: Clicked
  private readonly passes: (event: google.maps.MapMouseEvent) => boolean
  private clusterer: LabelClusterer | null = null
  private waiting: ReturnType<typeof setTimeout> | undefined
  private off = false
  private givesWay = false

  constructor(map: google.maps.Map, clicked: Clicked, passes: (event: google.maps.MapMouseEvent) => boolean) {
    this.map = map
    this.clicked = clicked
    this.passes = passes
  }

  /** Size and crop belong to one switch of the map, name and block to another. */
  visibleTexts(texts: LabelTexts): LabelTexts {
    return chosen(texts, farm.isLayerOn('fieldNameLabels'), farm.isLayerOn('fieldLabels'))
  }

  create(fieldId: string, texts: LabelTexts, geoJson?: Land | null): google.maps.Marker | undefined {
    if (!geoJson) return undefined
    const marker = labelOf(texts)
    const [lng, lat] = (marker && findFieldLabelPosition(geoJson)?.coordinates) ?? []
    if (!marker || lng === undefined || lat === undefined) return undefined
    marker.setPosition({ lat, lng })
    marker.addListener('click', (event: google.maps.MapMouseEvent) => this.clicked(fieldId, event))
    this.markers.set(fieldId, marker)
    this.off = false
    this.regroupSoon()
    return marker
  }

  /** Writes labels anew as the fields are on the day; what is off in all its texts keeps the old. */
  async update(fieldIds: readonly string[], date: Date, names: boolean, labels: boolean): Promise<void> {
    const found = await farm.labelsOf([...fieldIds], date).catch(() => [])
    for (const { fieldId, texts, land } of found) {
      const shown = chosen(texts, names, labels)
      const marker = this.markers.get(fieldId)
      if (marker) labelOf(shown, marker)
      else this.create(fieldId, shown, land)
    }
  }

  async updateAll(fieldIds: readonly string[], date: Date, names: boolean, labels: boolean): Promise<void> {
    this.off = !names && !labels
    if (this.off) return this.stopGrouping()
    this.regroup()
    for (let start = 0; start < fieldIds.length; start += batch)
      await this.update(fieldIds.slice(start, start + batch), date, names, labels)
  }

  setVisible(fieldIds: readonly string[], visible: boolean): void {
    for (const fieldId of fieldIds) {
      if (visible) this.hidden.delete(fieldId)
      else this.hidden.add(fieldId)
    }
    this.regroupSoon()
  }

  remove(fieldId: string): void {
    this.markers.get(fieldId)?.setMap(null)
    if (this.markers.delete(fieldId)) this.regroupSoon()
    this.hidden.delete(fieldId)
  }

  clear(): void {
    this.stopGrouping()
    this.markers.clear()
    this.hidden.clear()
  }

  /** Thousands of fields arrive one after another, and many are grouped together at once. */
  regroupSoon(): void {
    this.waiting ??= setTimeout(() => this.regroup(), 100)
  }

  /** While land is measured, as when a field is being divided, no name lies over the hectares. */
  giveWay(on: boolean): void {
    this.givesWay = on
    this.regroup()
  }

  regroup(): void {
    if (this.off || this.givesWay) return this.stopGrouping()
    this.stopWaiting()
    const shown = [...this.markers].flatMap(([fieldId, marker]) => (this.hidden.has(fieldId) ? [] : [marker]))
    if (this.clusterer) this.clusterer.load(shown)
    else if (shown.length) this.clusterer = new LabelClusterer(this.map, shown, this.passes)
  }

  private stopWaiting(): void {
    clearTimeout(this.waiting)
    this.waiting = undefined
  }

  private stopGrouping(): void {
    this.stopWaiting()
    this.clusterer?.clearMarkers()
    this.clusterer = null
  }
}

const chosen = (texts: LabelTexts, names: boolean, labels: boolean): LabelTexts => ({
  ...(names && { fieldName: texts.fieldName, fieldCode: texts.fieldCode, fieldSquare: texts.fieldSquare }),
  ...(labels && { fieldSize: texts.fieldSize, cropName: texts.cropName, cropVariety: texts.cropVariety }),
})

const shortened = (name = '') => (name.length > LONGEST ? `${name.slice(0, LONGEST - 1).trimEnd()}…` : name)

function labelOf(texts: LabelTexts, marker?: google.maps.Marker): google.maps.Marker | undefined {
  const { fieldSize, fieldName, fieldCode, fieldSquare, cropName, cropVariety } = texts
  const size = typeof fieldSize === 'number' ? toLocaleFixed(fieldSize, 4) : fieldSize
  return fieldLabelMarkerFactory(
    size,
    shortened(fieldName),
    fieldCode,
    fieldSquare,
    cropName,
    cropVariety,
    undefined,
    false,
    marker,
  )
}
