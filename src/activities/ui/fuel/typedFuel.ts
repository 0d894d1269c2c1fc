import { Units } from '../../../core/data/units.ts'
import { isBeyondHectare } from '../../data/fuelUnits.ts'

interface Told {
  consumed?: number | null | undefined
  unit?: string | null | undefined
}

/**
 * The diesel of a work while somebody types it. Whoever reads 150 l from the pump beside the litres per hectare that the form has
 * preset means litres in all, also once he corrects them. A unit that somebody has picked stays.
 */
export function typedFuel(type: () => string | null | undefined, fuel: () => Told) {
  let isPicked = false
  return {
    isPicked: () => isPicked,
    /** What the form then holds. */
    type(consumed: number | null | undefined): Told {
      const { consumed: former, unit } = fuel()
      // somebody has stored so much for each hectare before
      isPicked ||= isBeyondHectare(type(), former, unit)
      if (isPicked || !isBeyondHectare(type(), consumed, unit)) return { consumed, unit }
      isPicked = true
      return { consumed, unit: Units.L.value }
    },
    pick(unit: string): Told {
      isPicked = true
      return { unit }
    },
  }
}
