const units = new Map([
  ...['no2', 'so2', 'o3', 'co', 'pm10', 'pm25', 'pm40', 'pm100'].map(key => [key, 'μg/m³'] as const),
  ['co2', 'ppm'],
  ['nh3', 'ppm'],
  ['o2', '%'],
  ['windSpeed', 'km/h'],
  ['windImpact', 'km/h'],
  ['pressure', 'hPa'],
])

/** Unit of what a sensor measures under this key. */
export function sensorUnit(key: string | null | undefined): string {
  if (key?.startsWith('temp')) return '°C'
  if (key?.startsWith('hum')) return '%'
  return units.get(key ?? '') ?? ''
}
