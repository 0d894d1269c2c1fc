import { computed, reactive } from 'vue'
import { derivedDoses, middleZone, nutrientDoses, type Spread, totalDoses } from '../../data/doses.ts'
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
  return { plan, rows, enterDose, enterPercentage }
}
export type Dosing = ReturnType<typeof useDosing>
