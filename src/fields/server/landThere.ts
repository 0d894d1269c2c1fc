import { oturf } from '../../core/data/geometry/index.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { t } from '../../platform/data.ts'
import { Fields } from '../data/fields.ts'
import { storedHectares } from '../data/outlineCheck.ts'
import { currentLand } from '../data/validity.ts'

type Box = [west: number, south: number, east: number, north: number]
interface Place {
  name: string
  polygon: Land
  box: Box
}

/** Outlines that are read at once: of long ones a hundred hold up everybody else. */
const PAGE = 20

/** The farm's land as it is now, to be asked again and again what lies under an outline. */
export class LandThere {
  private readonly places: Place[] = []

  /** Reads it in pieces between which others have their turn. */
  static async read(): Promise<LandThere> {
    const land = new LandThere()
    for (let skip = 0; ; skip += PAGE) {
      const fields = Fields.find(currentLand(), {
        fields: { name: 1, polygon: 1 },
        sort: { _id: 1 },
        skip,
        limit: PAGE,
      })
      const page = fields.fetch()
      for (const { name, polygon } of page) if (polygon) land.add(polygon, name)
      if (page.length < PAGE) return land
      await new Promise(resolve => setImmediate(resolve))
    }
  }

  add(polygon: Land, name: string | undefined): void {
    this.places.push({ polygon, name: name ?? t('fields.list.unnamed'), box: boxOf(polygon) })
  }

  /** Hectares of the outline that the farm has already, and the fields that have them. */
  under(polygon: Land): { hectares: number; names: string[] } {
    const box = boxOf(polygon)
    const found = this.places.flatMap(place => {
      const shared = meet(box, place.box) && oturf.intersect(place.polygon, polygon)?.geometry
      return shared ? [{ name: place.name, hectares: storedHectares(shared) }] : []
    })
    return {
      hectares: found.reduce((sum, { hectares }) => sum + hectares, 0),
      names: found.filter(({ hectares }) => hectares > 0).map(({ name }) => name),
    }
  }
}

/** Most fields lie elsewhere, which their corners tell far quicker than their outlines. */
const meet = (one: Box, other: Box) =>
  one[0] <= other[2] && one[1] <= other[3] && one[2] >= other[0] && one[3] >= other[1]

function boxOf({ type, coordinates }: Land): Box {
  const box: Box = [Infinity, Infinity, -Infinity, -Infinity]
  for (const [x = NaN, y = NaN] of type === 'Polygon' ? coordinates.flat() : coordinates.flat(2)) {
    if (x < box[0]) box[0] = x
    if (y < box[1]) box[1] = y
    if (x > box[2]) box[2] = x
    if (y > box[3]) box[3] = y
  }
  return box
}
