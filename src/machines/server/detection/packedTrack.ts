/** What is measured of a track. */
interface Moment {
  time: number
  lat: number
  lng: number
  speed: number
}

/** In bare numbers a track reaches another thread at once; to copy as many records would hold up everybody. */
export const packed = (track: readonly Moment[]): Float64Array =>
  Float64Array.from(track.flatMap(({ time, lat, lng, speed }) => [time, lat, lng, speed]))

/** Pauses and jumps are found by the two dates, which are both its time. */
export const unpacked = (numbers: Float64Array): (Moment & { logger_date: number; local_date: number })[] =>
  Array.from({ length: numbers.length / 4 }, (_, i) => {
    const time = numbers[4 * i]!
    const [lat, lng, speed] = [numbers[4 * i + 1]!, numbers[4 * i + 2]!, numbers[4 * i + 3]!]
    return { time, logger_date: time, local_date: time, lat, lng, speed }
  })
