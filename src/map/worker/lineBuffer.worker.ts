/*
 * Computes strips and worked areas off the page's thread. Each answer carries the id of its
 * question, by which the asking side finds who waits; progress may come several times before the
 * last answer.
 */
import { coveredArea, getBufferGeoJsonFromLineCoords } from './covered.ts'
import type { StripAnswer, StripQuestion } from './messages.ts'

const answer = (given: StripAnswer) => self.postMessage(given)

self.onmessage = ({ data }: MessageEvent<StripQuestion>) => {
  const { id, line, width, field, skipArea } = data
  try {
    if (!field) return answer({ id, strip: getBufferGeoJsonFromLineCoords(line, width) })
    const told = (chunk: number, chunks: number) => answer({ id, progress: [chunk, chunks] })
    answer({ id, covered: coveredArea(line, field, width, skipArea, told) })
  } catch (failure) {
    // Only the text of the failure is sent; areaWorker.ts makes an Error of it again.
    answer({ id, failure: String(failure) })
  }
}
