import type { Land } from '../../core/data/geometry/shapes.ts'
import { t } from '../../platform/data.ts'
import { Fields } from '../data/fields.ts'
import { type BoxedLand, boxed, sharedHectares } from '../data/sharedLand.ts'
import { currentLand } from '../data/validity.ts'

/** Outlines that are read at once: of long ones a hundred hold up everybody else. */
const PAGE = 20

/** The farm's land as it is now, to be asked again and again what lies under an outline. */
export class LandThere {
  private readonly places: (BoxedLand & { name: string })[] = []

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
    this.places.push({ ...boxed(polygon), name: name ?? t('fields.list.unnamed') })
  }

  /** Hectares of the outline that the farm has already, and the fields that have them. */
  under(polygon: Land): { hectares: number; names: string[] } {
    const asked = boxed(polygon)
    const found = this.places.map(place => ({ name: place.name, hectares: sharedHectares(place, asked) }))
    return {
      hectares: found.reduce((sum, { hectares }) => sum + hectares, 0),
      names: found.filter(({ hectares }) => hectares > 0).map(({ name }) => name),
    }
  }
}
