import { Units } from '../../../core/data/units.ts'
import { isBeyondHectare } from '../../data/fuelUnits.ts'

interface Told {
  consumed?: number | null | undefined
  unit?: string | null | undefined
}

/**
 * The diesel of a work while somebody types it. Whoever reads 150 l from the pump beside the litres per hectare that the form has
 * preset means litres in all; with an amount that a hectare takes these are back. A unit that somebody has picked stays.
 */
export function typedFuel(fuel: () => Told, isOffered: (unit: string) => boolean) {
  const { L, L_HA } = Units
  let isPicked = false
  let isInAll = false
  return {
    isPicked: () => isPicked,
    /** What the form then holds. */
    type(consumed: number | null | undefined): Told {
      const { consumed: former, unit } = fuel()
      // somebody has stored so much for each hectare before
      isPicked ||= isBeyondHectare(former, unit)
      if (isPicked) return { consumed, unit }
      const preset = isInAll && unit === L.value && isOffered(L_HA.value) ? L_HA.value : unit
      isInAll = isBeyondHectare(consumed, preset)
      return { consumed, unit: isInAll ? L.value : preset }
    },
    pick(unit: string): Told {
      isPicked = true
      return { unit }
    },
  }
}
