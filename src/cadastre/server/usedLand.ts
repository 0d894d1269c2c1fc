import { type Land, oturf } from '../../core/data/geometry/index.ts'
import { type DocumentOf, same } from '../../platform/data.ts'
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

function cover(fields: readonly Field[]): Covered[] {
  if (asOf !== arrivals) known.clear()
  asOf = arrivals
  const before = fields.map(({ _id, polygon }) => {
    const found = known.get(_id)
    return found && same(found.polygon, polygon) ? found.covered : undefined
  })
  const fresh = fields.filter((_, i) => !before[i])
  if (known.size + fresh.length > MOST_KNOWN) known.clear()
  const near = parcelsNear(fresh.flatMap(({ polygon }) => polygon ?? []))
  return fields.map(({ _id, polygon }, i) => {
    if (before[i]) return before[i]
    const covered = polygon ? near(polygon).flatMap(plat => shared(plat, polygon)) : []
    known.set(_id, { polygon, covered })
    return covered
  })
}

function shared({ square: _, bounds: _bounds, place: _place, ...plat }: PlacedPlat, field: Land): Covered {
  const both = oturf.intersect(plat.polygon, field)
  const area = both ? oturf.area(both) : 0
  return area > 0 ? [{ plat, area }] : []
}

type PlacedPlat = Readonly<DocumentOf<typeof Plats>>

/** Neighbouring fields lie on the same parcels, so each of these is read once for all. */
function parcelsNear(lands: readonly Land[]): (land: Land) => PlacedPlat[] {
  const squares = new Set(lands.flatMap(land => squaresAround(boundsOf(land))))
  const inSquare = new Map<string, PlacedPlat[]>()
  for (const plat of theParcels().plats.inSquares([...squares])) {
    const others = inSquare.get(plat.square)
    if (others) others.push(plat)
    else inSquare.set(plat.square, [plat])
  }
  return land => {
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
export function usedParcels<F extends Field>(fields: readonly F[]): { plat: Plat; fields: F[] }[] {
  const on = new Map<string, { plat: Plat; area: number; fields: F[] }>()
  cover(fields).forEach((covered, i) => {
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
