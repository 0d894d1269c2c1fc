// Joining 1,000 neighbouring fields: ours, from GeoJSON to GeoJSON, against the bare library, which gets its own points.
import { Clipper, FillRule } from 'clipper2-ts'
import type { Polygon, Position } from 'geojson'
import { JstsFieldHelpers } from '../src/core/data/geometry/given.ts'
import { oturf } from '../src/core/data/geometry/index.ts'

const columns = 40
const rows = 25
const cornersPerSide = 12

/** A crooked boundary; neighbours get the same one, each in its own direction. */
function side(x: number, y: number, dx: number, dy: number): Position[] {
  return Array.from({ length: cornersPerSide + 1 }, (_, i) => {
    const along = i / cornersPerSide
    const bend = Math.sin(along * Math.PI * 3 + x * 7 + y * 13) * Math.sin(along * Math.PI) * 0.05
    return [16 + (x + dx * along + dy * bend) * 0.003, 49 + (y + dy * along + dx * bend) * 0.002]
  })
}

const fields = Array.from({ length: columns * rows }, (_, i): Polygon => {
  const [x, y] = [i % columns, Math.floor(i / columns)]
  const around = [side(x, y, 1, 0), side(x + 1, y, 0, 1), side(x, y + 1, 1, 0).reverse(), side(x, y, 0, 1).reverse()]
  return { type: 'Polygon', coordinates: [around.flatMap((positions, n) => (n ? positions.slice(1) : positions))] }
})
const paths = fields.map(({ coordinates: [ring = []] }) =>
  ring.map(([x = 0, y = 0]) => ({ x: Math.round(x * 1e9), y: Math.round(y * 1e9) })),
)

const ours = () => JstsFieldHelpers.getArea(oturf.unionAll(fields)?.geometry ?? null)
const bare = () => Clipper.areaPaths(Clipper.union(paths, FillRule.NonZero)) / 1e18

/** The fastest run of each, taken in turns: the others were compiled on the way, or disturbed. */
const times = { ours: Infinity, bare: Infinity }
for (let round = 0; round < 25; round++) {
  times.ours = Math.min(times.ours, timed(ours))
  times.bare = Math.min(times.bare, timed(bare))
}

function timed(work: () => number) {
  const started = performance.now()
  work()
  return performance.now() - started
}

const ratio = times.ours / times.bare
const difference = Math.abs(ours() / bare() - 1)

console.log(`ours ${times.ours.toFixed()} ms, bare library ${times.bare.toFixed()} ms, ratio ${ratio.toFixed(2)}`)
console.log(`areas differ by ${(difference * 100).toFixed(4)} %`)
if (ratio > 1.1 || difference > 0.0001) process.exit(1)
