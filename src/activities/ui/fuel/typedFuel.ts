import { Units } from '../../../core/data/units.ts'
import { isBeyondHectare, isFuelledByHectare } from '../../data/fuelUnits.ts'

interface Told {
  consumed?: number | null | undefined
  unit?: string | null | undefined
}

/**
 * The diesel of a work while somebody types it. Whoever reads 150 l from the pump beside the litres per hectare that the form has
 * preset means litres in all. What he corrects them to is read as if he had typed nothing else: 50 may have been a slip of 5, and 155
 * had lacked its comma. A unit that somebody has picked stays until the form presets another one.
 */
export function typedFuel(type: () => string | null | undefined, fuel: () => Told) {
  const { L, L_HA } = Units
  let picked: Told['unit']
  const isPicked = () => !!picked && fuel().unit === picked
  let typed: Told['consumed']
  /** What stood there before: stored, or usual for the machine. */
  let usual: Told['consumed']
  /** The typed amount was taken for litres in all, though the form had preset litres per hectare. */
  let isTakenInAll = false
  return {
    isPicked,
    /** What the form then holds. */
    type(consumed: number | null | undefined): Told {
      const { consumed: former, unit: shown } = fuel()
      if (former !== typed) {
        usual = former
        isTakenInAll = false
      }
      typed = consumed
      if (isPicked()) return { consumed, unit: shown }
      picked = undefined
      const unit = isTakenInAll && isFuelledByHectare(type()) ? L_HA.value : shown
      isTakenInAll = isBeyondHectare(type(), consumed, unit, usual ?? 0)
      return { consumed, unit: isTakenInAll ? L.value : unit }
    },
    pick(unit: string): Told {
      isTakenInAll = false
      picked = unit
      return { unit }
    },
  }
}
