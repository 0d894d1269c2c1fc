import { sampleSatellite } from './sample.ts'

/** What is asked of the services that watch fields from above. */
export interface Satellite {
  /** Days between the two on which the land could be seen, the oldest first. */
  clearDays(from: Date, to: Date): Date[]
  /** How strong an index is at a place on a day, from 0 to 1. */
  index(fieldId: string, layer: string, day: Date): (longitude: number, latitude: number) => number
}

/** A real connection takes the sample's place here. */
export const satellite: Satellite = sampleSatellite
