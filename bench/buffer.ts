// The strip that a machine with 10,000 track records has worked: widened in pieces, against one plain union of the
// buffers of all its steps.
import { Clipper, FillRule } from 'clipper2-ts'
import type { Position } from 'geojson'
import { JstsFieldHelpers } from '../src/core/data/geometry/given.ts'

const metre = 1 / 111_200
const rowLength = 100
const track = Array.from({ length: 10_000 }, (_, i): Position => {
  const row = Math.floor(i / rowLength)
  const step = row % 2 ? rowLength - 1 - (i % rowLength) : i % rowLength
  return [16 + step * 7.5 * metre, 49 + (row * 6 + Math.sin(i * 0.7) * 0.2) * metre]
})

function inPieces() {
  return JstsFieldHelpers.getArea(JstsFieldHelpers.getBufferGeoJsonFromLineCoords(track, 4))
}

function plainUnion() {
  const steps = track.slice(1).map((to, i) => JstsFieldHelpers.getBufferGeoJsonFromLineCoords([track[i] ?? to, to], 4))
  const paths = steps.map(({ coordinates: [ring = []] }) =>
    (ring as Position[]).map(([x = 0, y = 0]) => ({ x: Math.round(x * 1e9), y: Math.round(y * 1e9) })),
  )
  return Clipper.areaPaths(Clipper.union(paths, FillRule.NonZero)) / 1e18
}

function timed(work: () => number) {
  const started = performance.now()
  const area = work()
  return { area, time: performance.now() - started }
}

inPieces() // the first run compiles
const pieces = timed(inPieces)
const plain = timed(plainUnion)
const ratio = pieces.time / plain.time
const difference = Math.abs(pieces.area / plain.area - 1)

console.log(`in pieces ${pieces.time.toFixed()} ms, plain union ${plain.time.toFixed()} ms, ratio ${ratio.toFixed(2)}`)
console.log(`areas differ by ${(difference * 100).toFixed(4)} %`)
if (ratio >= 1 || difference > 0.0001) process.exit(1)
