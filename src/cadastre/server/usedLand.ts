import { type Land, oturf } from '../../core/data/geometry/index.ts'
import { type DocumentOf, same } from '../../platform/data.ts'
import { inTurns, whenFree } from '../../platform/server.ts'
import { boundsOf, squaresAround } from '../data/mapSquares.ts'
import type { Plat, Plats } from '../data/plats.ts'
import { arrivals, theParcels } from './land/parcels.ts'

interface Field {
  _id: string
  polygon?: Land | undefined
}

/** The parcels that a field meets, with the square metres that it takes of each. */
type Covered = readonly { plat: Plat; area: number }[]

/** Fields change rarely and one at a time: the others needn't be laid over the parcels again. */
const known = new Map<string, { polygon: Land | undefined; covered: Covered }>()
const MOST_KNOWN = 5000
let asOf = arrivals

async function cover(fields: readonly Field[]): Promise<Covered[]> {
  if (asOf !== arrivals) known.clear()
  const begun = (asOf = arrivals)
  const all = new Map<string, Covered>()
  const changed: Field[] = []
  for await (const field of inTurns(fields)) {
    const before = known.get(field._id)
    if (before && same(before.polygon, field.polygon)) all.set(field._id, before.covered)
    else changed.push(field)
  }
  const near = await parcelsNear(changed.flatMap(({ polygon }) => polygon ?? []))
  for await (const { _id, polygon } of inTurns(changed)) {
    const covered: Covered[number][] = []
    if (polygon) for await (const plat of inTurns(near(polygon))) covered.push(...shared(plat, polygon))
    all.set(_id, covered)
    if (known.size >= MOST_KNOWN) known.clear()
    // others may have come since
    if (arrivals === begun) known.set(_id, { polygon, covered })
  }
  return fields.map(({ _id }) => all.get(_id)!)
}

function shared(placed: PlacedPlat, field: Land): Covered {
  const both = oturf.intersect(placed.polygon, field)
  const area = both ? oturf.area(both) : 0
  if (area <= 0) return []
  const { square: _, bounds: _bounds, place: _place, ...plat } = placed
  return [{ plat, area }]
}

type PlacedPlat = Readonly<DocumentOf<typeof Plats>>

/** Squares that are read at once: in a village each has hundreds of parcels. */
const PORTION = 50

/** Neighbouring fields lie on the same parcels, so each of these is read once for all. */
async function parcelsNear(lands: readonly Land[]): Promise<(land: Land) => PlacedPlat[]> {
  const inSquare = new Map<string, PlacedPlat[]>()
  for await (const land of inTurns(lands)) for (const square of squaresAround(boundsOf(land))) inSquare.set(square, [])
  const squares = [...inSquare.keys()]
  for (let at = 0; at < squares.length; at += PORTION) {
    await whenFree()
    const read = theParcels().plats.inSquares(squares.slice(at, at + PORTION))
    for (const plat of read) inSquare.get(plat.square)!.push(plat)
  }
  return land => {
    const { west, south, east, north } = boundsOf(land)
    return squaresAround({ west, south, east, north })
      .flatMap(square => inSquare.get(square) ?? [])
      .filter(({ bounds: at }) => at.west <= east && at.east >= west && at.south <= north && at.north >= south)
  }
}

/** A field whose edge runs a little beside the parcel's doesn't use it. */
const LEAST_SHARE = 0.1
const LEAST_AREA = 5000

/** Each parcel that the fields use, with those that lie on it. */
export async function usedParcels<F extends Field>(fields: readonly F[]): Promise<{ plat: Plat; fields: F[] }[]> {
  const on = new Map<string, { plat: Plat; area: number; fields: F[] }>()
  const covers = await cover(fields)
  covers.forEach((covered, i) => {
    for (const { plat, area } of covered) {
      const found = on.get(plat._id)
      if (!found) on.set(plat._id, { plat, area, fields: [fields[i]!] })
      else {
        found.area += area
        found.fields.push(fields[i]!)
      }
    }
  })
  return [...on.values()].filter(({ plat, area }) => area >= LEAST_AREA || area >= LEAST_SHARE * plat.area)
}
