import type { Polygon } from 'geojson'
import { TurfHelpers } from '../../core/data/geometry/index.ts'
import { createField } from '../../fields/data/fields.ts'
import { type LandUse, landUseOf } from '../../fields/data/landUses.ts'
import { standsAfterAll } from '../../platform/browser.ts'
import { type Failure, same } from '../../platform/data.ts'
import type { FarmFields } from './farmFields.ts'
import { mayLieThere } from './landBelow.ts'
import { unsentFields } from './unsentLand.ts'

export type LandArea = ReturnType<typeof createField>['land_area']

/** A field as it is sent to the server for the first time. */
export type NewField = ReturnType<typeof createField> & { polygon: Polygon; valid_from: Date }

/** What fields have in common that are drawn together. */
export interface DrawnTogether {
  name: string | undefined
  land_area: LandArea | undefined
  since: Date
  landUse: LandUse
}

/**
 * Makes a field of each shape; none if its owner would rather not have one of them where it lies. Those `inDoubt` may be
 * fields already, of which the map shows nothing yet.
 */
export async function newFieldsFrom(
  farm: FarmFields,
  shapes: readonly Polygon[],
  { name, land_area, since, landUse }: DrawnTogether,
  inDoubt: readonly NewField[],
): Promise<NewField[] | undefined> {
  const made: NewField[] = []
  for (const [i, polygon] of shapes.entries()) {
    // two of one name could not be told apart in any list
    const ownName = name && shapes.length > 1 ? `${name} ${i + 1}` : name
    const field = createField(ownName || undefined, TurfHelpers.area(polygon), polygon)
    const onLand = { ...(land_area ?? field.land_area), ...landUseOf(landUse) }
    if (!(await mayLieThere(farm, polygon, { since }, [...inDoubt, ...unsentFields(), ...made]))) return undefined
    made.push({ ...field, polygon, land_area: onLand, valid_from: since })
  }
  return made
}

/**
 * New fields that were called off when the server may have had them: until there is a signal nobody knows whether they
 * stand. `onStanding` runs when one of them does.
 */
export function calledOffFields(onStanding: () => void) {
  const inDoubt: NewField[] = []
  const standing: Polygon[] = []
  return {
    inDoubt: inDoubt as readonly NewField[],
    isStanding: (shape: Polygon): boolean => standing.some(polygon => same(shape, polygon)),
    /** Keeps a field in mind if this is why it was not stored. */
    note(field: NewField, failure: unknown): void {
      const { error, reason } = failure as Failure
      if (error !== 'link.cancelled' || reason !== 'shell.connection.cancelling') return
      inDoubt.push(field)
      void standsAfterAll(failure).then(stands => {
        inDoubt.splice(inDoubt.indexOf(field), 1)
        if (!stands) return
        standing.push(field.polygon)
        onStanding()
      })
    },
  }
}
