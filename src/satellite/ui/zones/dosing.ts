import { computed, reactive, watch } from 'vue'
import { derivedDoses, differencesFrom, middleZone, nutrientDoses, type Spread, totalDoses } from '../../data/doses.ts'
import { legendColors } from '../../data/legendColors.ts'

interface Plan {
  /** By a leading zone, or each by itself. */
  doseDefinitionMode: 'derived' | 'manual'
  leading: number
  doses: number[]
  percentages: number[]
  fertilizer?: Spread
}

/** What each zone gets, while somebody decides on it. */
export function useDosing(areas: readonly number[]) {
  const zones = areas.length
  const plan = reactive<Plan>({
    doseDefinitionMode: 'derived',
    leading: middleZone(zones),
    doses: areas.map(() => 0),
    percentages: areas.map(() => 0),
  })
  const totals = computed(() => totalDoses(plan.doses, areas))
  const rows = computed(() =>
    areas.map((area, zone) => ({
      zone,
      area,
      dose: plan.doses[zone]!,
      total: totals.value[zone]!,
      percentage: plan.percentages[zone]!,
      colour: legendColors[zones]![zone]!,
      nutrients: nutrientDoses(plan.doses[zone]!, plan.fertilizer),
    })),
  )
  const derive = (dose: number) => (plan.doses = derivedDoses(dose, plan.leading, plan.percentages))

  function enterDose(zone: number, dose: number): void {
    if (plan.doseDefinitionMode === 'manual') plan.doses[zone] = dose
    else derive(dose)
  }
  function enterPercentage(zone: number, percentage: number): void {
    plan.percentages[zone] = percentage
    derive(plan.doses[plan.leading]!)
  }

  /** The doses stay; the others are told by another zone, or by the same one after each was given its own. */
  function tellBy(zone: number): void {
    const shares = plan.percentages.map((percentage, i) => (i === plan.leading ? 100 : 100 + percentage))
    const differences = differencesFrom(zone, plan.doses.some(Boolean) ? plan.doses : shares)
    // nothing can be told by a zone that gets nothing
    if (differences) Object.assign(plan, { leading: zone, percentages: differences })
  }
  function lead(zone: number): void {
    if (plan.doseDefinitionMode === 'derived') tellBy(zone)
    else plan.leading = zone
  }
  watch(
    () => plan.doseDefinitionMode,
    mode => mode === 'derived' && tellBy(plan.leading),
    { flush: 'sync' },
  )
  return { plan, rows, enterDose, enterPercentage, lead }
}
export type Dosing = ReturnType<typeof useDosing>
