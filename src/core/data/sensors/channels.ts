type Code = string | null | undefined

export const isCropSensor = (type: Code): boolean => !!type?.startsWith('crop')

/**
 * Ending of the channel's title under "common.sensorTitles.". The first thermometer of a station that stands in the open
 * measures the air; probes in a store count theirs.
 */
export function sensorDataType(type: Code, channel: string): string {
  const measuresAir = /^(meteo|air|soil)/.test(type ?? '') && (channel === 'temp1' || channel === 'hum1')
  return measuresAir ? `air_${channel}` : channel
}
