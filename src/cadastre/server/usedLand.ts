import { oturf } from '../../core/data/geometry/index.ts'
import { boundsOf } from '../data/mapSquares.ts'
import { type Plat, Plats } from '../data/plats.ts'

type Land = Parameters<typeof boundsOf>[0]
interface Field {
  _id: string
  polygon?: Land | undefined
}

/** Square metres that a field takes of each parcel, by the parcels' ids. */
type Covered = ReadonlyMap<string, number>

/** Fields change rarely and one at a time: the others needn't be laid over the parcels again. */
const known = new Map<string, { polygon: string; covered: Covered }>()
const MOST_KNOWN = 50_000

export function coveredBy({ _id, polygon }: Field): Covered {
  if (!polygon) return new Map()
  const outline = JSON.stringify(polygon.coordinates)
  const before = known.get(_id)
  if (before?.polygon === outline) return before.covered
  const covered = new Map<string, number>()
  for (const parcel of Plats.inBounds(boundsOf(polygon))) {
    const shared = oturf.intersect(parcel.polygon, polygon)
    const area = shared ? oturf.area(shared) : 0
    if (area > 0) covered.set(parcel._id, area)
  }
  if (known.size > MOST_KNOWN) known.clear()
  known.set(_id, { polygon: outline, covered })
  return covered
}

/** A field whose edge runs a little beside the parcel's doesn't use it. */
const LEAST_SHARE = 0.1
const LEAST_AREA = 5000

/** Each parcel that the fields use, with those that lie on it. */
export function usedParcels<F extends Field>(fields: readonly F[]): { plat: Plat; fields: F[] }[] {
  const on = new Map<string, { area: number; fields: F[] }>()
  for (const field of fields)
    for (const [id, area] of coveredBy(field)) {
      const found = on.get(id) ?? { area: 0, fields: [] }
      on.set(id, { area: found.area + area, fields: [...found.fields, field] })
    }
  const parcels = Plats.find({ _id: { $in: [...on.keys()] } }).frozen()
  return parcels.flatMap(({ square: _, bounds: _bounds, ...plat }) => {
    const { area, fields } = on.get(plat._id)!
    return area >= LEAST_AREA || area >= LEAST_SHARE * plat.area ? [{ plat, fields }] : []
  })
}
