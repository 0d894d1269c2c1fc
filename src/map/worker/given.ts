// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import type { Land, Place } from '../../core/data/geometry/index.ts'
import { AreaWorker as theAreaWorker, ask } from './areaWorker.ts'

export const AreaWorker = Object.assign(theAreaWorker, {
  getBufferGeoJsonFromLineLatLngLitAsync(
    track: readonly Place[],
    width = 3,
    told: (strip: Land) => void = () => {},
  ): Promise<Land> {
    const answer = ask<Land>({ line: track.map(({ lng, lat }) => [lng, lat]), width })
    answer.then(told, console.error)
    return answer
  },
})
