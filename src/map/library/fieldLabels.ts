import type { MultiPolygon, Polygon } from 'geojson'
import { getLayerVisibility } from '../../accounts/data/users.ts'
import { findFieldLabelPosition } from '../../core/data/geometry/index.ts'
import { toLocaleFixed } from '../../core/data/numbers.ts'
import { fieldQuestions, type FieldWithCrop } from '../../fields/data/fieldQuestions.ts'
import { t } from '../../platform/data.ts'
import { LabelClusterer } from './labelClusterer.ts'
import { fieldLabelMarkerFactory } from './textIcons.ts'

type Land = Polygon | MultiPolygon

export interface LabelTexts {
  /** Hectares. */
  fieldSize?: number | string | undefined
  fieldName?: string | undefined
  fieldCode?: string | undefined
  fieldSquare?: string | undefined
  cropName?: string | undefined
  cropVariety?: string | undefined
}

export const noName = (): string => t('packages.ui-map-lib.controls.FieldControls.noName')

type Clicked = (fieldId: string, event: google.maps.MapMouseEvent) => void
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
  private waiting = 0
  private off = false

  constructor(map: google.maps.Map, clicked: Clicked, passes: (event: google.maps.MapMouseEvent) => boolean) {
    this.map = map
    this.clicked = clicked
    this.passes = passes
  }

  /** Size and crop belong to one switch of the map, name and block to another. */
  visibleTexts(texts: LabelTexts): LabelTexts {
    return chosen(texts, getLayerVisibility('fieldNameLabels'), getLayerVisibility('fieldLabels'))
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
    const fields = await fieldQuestions.getByIds.call([...fieldIds], date).catch(() => [])
    for (const field of fields) {
      const texts = chosen(textsOf(field), names, labels)
      const marker = this.markers.get(field._id)
      if (marker) labelOf(texts, marker)
      else this.create(field._id, texts, field.polygon)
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

  /** Thousands of fields arrive one after another, and are grouped together once. */
  regroupSoon(): void {
    if (!this.waiting) this.waiting = requestAnimationFrame(() => this.regroup())
  }

  regroup(): void {
    this.stopGrouping()
    if (this.off) return
    const shown = [...this.markers].flatMap(([fieldId, marker]) => (this.hidden.has(fieldId) ? [] : [marker]))
    if (shown.length) this.clusterer = new LabelClusterer(this.map, shown, this.passes)
  }

  private stopGrouping(): void {
    cancelAnimationFrame(this.waiting)
    this.waiting = 0
    this.clusterer?.clearMarkers()
    this.clusterer = null
  }
}

const textsOf = ({ name, size, land_area, fieldCrop }: FieldWithCrop): LabelTexts => ({
  ...{ fieldName: name || noName(), fieldSize: size },
  ...{ fieldCode: land_area?.ZKOD, fieldSquare: land_area?.CTVEREC },
  ...{ cropName: fieldCrop?.crop_name, cropVariety: fieldCrop?.varieties?.[0]?.variety },
})

const chosen = (texts: LabelTexts, names: boolean, labels: boolean): LabelTexts => ({
  ...(names && { fieldName: texts.fieldName, fieldCode: texts.fieldCode, fieldSquare: texts.fieldSquare }),
  ...(labels && { fieldSize: texts.fieldSize, cropName: texts.cropName, cropVariety: texts.cropVariety }),
})

function labelOf(texts: LabelTexts, marker?: google.maps.Marker): google.maps.Marker | undefined {
  const { fieldSize, fieldName, fieldCode, fieldSquare, cropName, cropVariety } = texts
  const size = typeof fieldSize === 'number' ? toLocaleFixed(fieldSize, 4) : fieldSize
  return fieldLabelMarkerFactory(
    ...([size, fieldName, fieldCode, fieldSquare, cropName, cropVariety] as const),
    ...([undefined, false, marker] as const),
  )
}
