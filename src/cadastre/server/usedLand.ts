import { type Land, oturf } from '../../core/data/geometry/index.ts'
import { type DocumentOf, same } from '../../platform/data.ts'
import { inTurns } from '../../platform/server.ts'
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
  const near = parcelsNear()
  const all: Covered[] = []
  for await (const { _id, polygon } of inTurns(fields)) {
    const before = known.get(_id)
    if (before && same(before.polygon, polygon)) {
      all.push(before.covered)
      continue
    }
    const covered: Covered[number][] = []
    if (polygon) for await (const plat of inTurns(near(polygon))) covered.push(...shared(plat, polygon))
    all.push(covered)
    if (known.size >= MOST_KNOWN) known.clear()
    // others may have come since
    if (arrivals === begun) known.set(_id, { polygon, covered })
  }
  return all
}

function shared({ square: _, bounds: _bounds, place: _place, ...plat }: PlacedPlat, field: Land): Covered {
  const both = oturf.intersect(plat.polygon, field)
  const area = both ? oturf.area(both) : 0
  return area > 0 ? [{ plat, area }] : []
}

type PlacedPlat = Readonly<DocumentOf<typeof Plats>>

/** Neighbouring fields lie on the same parcels, so each of these is read once for all. */
function parcelsNear(): (land: Land) => PlacedPlat[] {
  const inSquare = new Map<string, PlacedPlat[]>()
  return land => {
    const unread = squaresAround(boundsOf(land)).filter(square => !inSquare.has(square))
    for (const square of unread) inSquare.set(square, [])
    for (const plat of theParcels().plats.inSquares(unread)) inSquare.get(plat.square)!.push(plat)
    const { west, south, east, north } = boundsOf(land)
    return squaresAround(boundsOf(land))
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
