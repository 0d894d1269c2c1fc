/** Two farms may both have a "meteo1": what a farm's own stations measure lies under the farm's id and theirs. */
export const stationAddress = (farm: string, station: string): string => `${farm}-${station}`

/** The id that a station reports by, and that people know. */
export const stationId = (address: string | null | undefined): string =>
  (address ?? '').replace(/^[0-9a-f]{24}-(?=.)/, '')
