import {
  anything,
  as,
  collection,
  date,
  type DocumentOf,
  free,
  method,
  publication,
  record,
  text,
} from '../../platform/data.ts'
import { SEE_FIELDS } from '../../fields/data/permissions.ts'

export { type ImageInfo, VultusImageryHelpers } from './imageryPaths.ts'

/** Pictures of one kind, oldest first. Each fills the box around the field, whose sides `properties` names. */
export interface ImageSet {
  output: {
    png: string[]
    shapefile?: string[]
    /** Percent of the field that the zones of each picture know; clouds lay over the rest. */
    known?: number[]
  }
  colorlegend?: string
  properties: { north: number; south: number; east: number; west: number }
}
export type ImageModel = 'ndvi' | 'msavi2' | 'rgb' | 'ndwi' | 'zoning' | 'nitrogen'
export type ImageSets = Partial<Record<ImageModel, { merge: ImageSet; 'sentinel-s2-l1c'?: ImageSet }>>

/** The satellite pictures of a field, under the field's own id. */
export const VultusImagery = collection(
  'Orvana.Vultus.Imagery',
  record({
    _id: text().optional(),
    field_id: text(),
    user_id: text().optional(),
    company_id: text().optional(),
    updated: date()
      .optional()
      .onSave(() => new Date()),
    v: free<ImageSets>(),
    /** Why no newer pictures come: the key of a sentence. */
    failure: text().optional(),
  }),
  {
    grows: true,
    indexes: ['company_id', 'user_id'],
    finders: {
      PUB: { ALL: publication('Orvana_Vultus_ImageryAll', { args: [text()], may: SEE_FIELDS }) },
      findByFieldId(fieldId: string) {
        return this.findOne(fieldId)
      },
    },
  },
)
export type Imagery = DocumentOf<typeof VultusImagery>

/** An order of advice on nitrogen, for a span of time. */
export interface NitrogenOrder {
  data: { timeSpan: { startAt: Date; endAt: Date } }
  /** Kilograms for a hectare. */
  nitrogen: number
}
export interface NitrogenSubscription {
  _id: string
  field_id: string
  v: NitrogenOrder
  created: Date
  updated: Date
}

const seeing = { args: [text()], may: SEE_FIELDS, on: 'server' } as const
const ordering = { may: ['fields.edit', 'map.edit'], on: 'server' } as const
/** As typed; what is no amount is refused on the server. */
const amount = () => anything<string | number>()

export const VultusApi = {
  getImagery: method('Orvana_Vultus_GetImagery', { ...seeing, gives: as<Imagery | undefined>() }),
  /** Asks the service for pictures that are newer than those at hand. */
  updateImagery: method('Orvana_Vultus_UpdateImagery', { ...seeing, gives: as<Imagery>() }),
  hasFieldActualImagery: method('Orvana_Vultus_HasFieldActualImagery', { ...seeing, gives: as<boolean>() }),
  hasFieldSupportedCrop: method('Orvana_Vultus_HasFieldSupportedCrop', { ...seeing, gives: as<boolean>() }),
  /** The name is spelt so at both ends. */
  fieldCropIsDifferent: method('Orvana_Vultus_FieldCropIsDefferentFromVultusCrop', {
    ...seeing,
    gives: as<boolean>(),
  }),
  subscribeField: method('Orvana_Vultus_SubscribeField', { args: [text()], ...ordering }),
  subscribeNdwi: method('Orvana_Vultus_SubscribeNdwi', { args: [text()], ...ordering }),

  hasActiveNitrogenSubscription: method('Orvana_Vultus_HasActiveNitrogenSubscription', {
    ...seeing,
    gives: as<boolean>(),
  }),
  getLastNitrogenSubscription: method('Orvana_Vultus_GetLastNitrogenSubscription', {
    ...seeing,
    gives: as<NitrogenSubscription | undefined>(),
  }),
  subscribeNitrogen: method('Orvana_Vultus_SubscribeNitrogen', { args: [text(), amount()], ...ordering }),
  changeNitrogen: method('Orvana_Vultus_ChangeNitrogen', {
    args: [record({ fieldId: text(), nitrogen: amount() })],
    ...ordering,
  }),
}
