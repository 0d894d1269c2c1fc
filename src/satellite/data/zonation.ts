import type { Feature, MultiPolygon, Polygon } from 'geojson'
import { as, date, free, method, record, text, whole } from '../../platform/data.ts'
import { SEE_FIELDS } from '../../fields/data/permissions.ts'

/** A picture of one index on one day. */
export interface Observation {
  DATE: Date
  PNG: string
}
/** A field divided into zones by how well the crop does in them, the poorest first. */
export interface Zonation {
  _id: string
  DATE_FROM: Date
  DATE_TO: Date
  LAYER: string
  NUMBER_OF_ZONES: number
  PNG: string
  /** Address of the zones' outlines. */
  GEOJSON: string
}

export const LAYERS = ['NDVI', 'NDWI', 'NDMI', 'LAI', 'FAPAR', 'EVI', 'CCC', 'CWC'] as const
export type Layer = (typeof LAYERS)[number]
/** Those that follow from what a satellite measures; the others take a model of the crop, which only the sample has. */
export const MEASURED = ['NDVI', 'EVI', 'NDMI', 'NDWI'] as const satisfies readonly Layer[]

const layer = () => text().allowed(LAYERS)
const ofField = record({ fieldId: text() })
const seeing = { may: SEE_FIELDS, clean: true, on: 'server' } as const

const processing = {
  layer: layer().default('NDVI'),
  processingType: text().optional(),
  dateFrom: date().optional(),
  dateTo: date().optional(),
}

/** The dose for a zone of an application map. */
export interface ZoneDose {
  zone: number
  /** Kilograms for a hectare. */
  rate: number
  zoneColor: number[]
  area: number
}

export const DynacropApi = {
  subscribeField: method('Orvana_Dynacrop_SubscribeField', { args: [ofField], ...seeing }),
  fetchFieldGeometry: method('Orvana_Dynacrop_FetchFieldGeometry', {
    args: [ofField],
    ...seeing,
    gives: as<Polygon | MultiPolygon | undefined>(),
  }),
  /** Days on which the field could be seen, the oldest first. */
  fetchValidObservations: method('Orvana_Dynacrop_FetchValidObservations', {
    args: [ofField],
    ...seeing,
    gives: as<Date[]>(),
  }),
  fetchObservations: method('Orvana_Dynacrop_FetchObservations', {
    args: [record({ fieldId: text(), filters: record(processing) })],
    ...seeing,
    gives: as<Observation[]>(),
  }),
  downloadObservation: method('Orvana_Dynacrop_DownloadObservation', {
    args: [record({ fieldId: text(), filters: record({ ...processing, date: date() }) })],
    ...seeing,
  }),
  createZonation: method('Orvana_Dynacrop_CreateZonation', {
    args: [
      record({
        fieldId: text(),
        filters: record({
          ...processing,
          dateFrom: date(),
          dateTo: date(),
          numberOfZones: whole().allowed([3, 5]).default(5),
        }),
      }),
    ],
    ...seeing,
    may: ['fields.edit', 'map.edit'],
  }),
  fetchZonations: method('Orvana_Dynacrop_FetchZonations', {
    args: [record({ fieldId: text(), filters: free().optional() })],
    ...seeing,
    gives: as<Zonation[]>(),
  }),
  /** Hectares of each zone. */
  computeZonationAreas: method('Orvana_Dynacrop_ComputeZonationAreas', {
    args: [record({ url: text() })],
    ...seeing,
    gives: as<number[]>(),
  }),
  processZonation: method('Orvana_Dynacrop_ProcessZonation', {
    args: [record({ fieldId: text(), url: text(), zones: free<Record<string, ZoneDose>>() })],
    ...seeing,
    gives: as<{ fileName: string; features: Feature<Polygon>[] }>(),
  }),
}
