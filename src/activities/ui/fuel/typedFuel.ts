import { Units } from '../../../core/data/units.ts'
import { isBeyondHectare, isFuelledByHectare } from '../../data/fuelUnits.ts'

interface Told {
  consumed?: number | null | undefined
  unit?: string | null | undefined
}

/**
 * The diesel of a work while somebody types it. Whoever reads 150 l from the pump beside the litres per hectare that the form has
 * preset means litres in all, also once he corrects them; 15,5 after 155 had only lacked its comma. A unit that somebody has picked
 * stays until the form presets another one.
 */
export function typedFuel(type: () => string | null | undefined, fuel: () => Told) {
  const { L, L_HA } = Units
  let picked: Told['unit']
  const isPicked = () => !!picked && fuel().unit === picked
  let typed: Told['consumed']
  /** What stood there before: stored, or usual for the machine. */
  let usual: Told['consumed']
  /** The amount that was taken for litres in all. */
  let inAll = 0
  return {
    isPicked,
    /** What the form then holds. */
    type(consumed: number | null | undefined): Told {
      const { consumed: former, unit } = fuel()
      if (former !== typed) usual = former
      typed = consumed
      const lackedComma = isPicked() && consumed === inAll / 10 && !Number.isInteger(consumed)
      if (lackedComma && isFuelledByHectare(type())) {
        picked = undefined
        return { consumed, unit: L_HA.value }
      }
      if (isPicked() || !isBeyondHectare(type(), consumed, unit, usual ?? 0)) return { consumed, unit }
      inAll = consumed!
      picked = L.value
      return { consumed, unit: picked }
    },
    pick(unit: string): Told {
      inAll = 0
      picked = unit
      return { unit }
    },
  }
}
