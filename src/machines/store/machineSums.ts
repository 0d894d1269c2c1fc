/*
 * Turns the server's rows, one for each machine and kind of work, into a lookup of totals by
 * machine. Works give the areas and ways give the distances; both are indexed once, and the
 * returned function adds them up whenever a machine is asked for.
 */
import type { DistanceStatistics, MachineStatistics } from '../../activities/data/questions.ts'

/** What a machine did in the chosen period: metres and hectares. */
export const noSums = () => ({
  totalTransportDistance: 0,
  totalActivityDistance: 0,
  totalDistance: 0,
  totalCoveredArea: 0,
  totalCroppedCoveredArea: 0,
  totalFullArea: 0,
})
export type MachineSums = ReturnType<typeof noSums>

type ByMachineAndType<Row> = Record<string, Record<string, Row>>

/**
 * A second row of the same machine and kind would replace the first, not add to it.
 */
function indexed<Row extends DistanceStatistics>(rows: readonly Row[]): ByMachineAndType<Row> {
  const found: ByMachineAndType<Row> = {}
  for (const row of rows) (found[row._id.machine_id] ??= {})[row._id.activity_type] = row
  return found
}

/** Driving from place to place works no land, and its way is told apart. */
const isDrive = ([type]: [string, unknown]) => type === 'transport'

/**
 * A figure that is undefined or NaN counts as 0, and no rows at all give 0.
 */
const sum = <Row>(rows: readonly [string, Row][], of: (row: Row) => number) =>
  rows.reduce((total, [, row]) => total + (of(row) || 0), 0)

/** What each machine has to add to its record. */
export function sumsByMachine(works: readonly MachineStatistics[], ways: readonly DistanceStatistics[]) {
  const [worked, driven] = [indexed(works), indexed(ways)]
  return (machineId: string): MachineSums & { statistics: Record<string, MachineStatistics> } => {
    // A machine without rows gets zeros and empty statistics.
    const statistics = worked[machineId] ?? {}
    const onLand = Object.entries(statistics).filter(entry => !isDrive(entry))
    const distances = Object.entries(driven[machineId] ?? {})
    const totalTransportDistance = sum(distances.filter(isDrive), way => way.totalDistance)
    // Drives are included here: 2000 m of sowing and 500 m of transport make 2500, and taking the
    // transport off again leaves 2000 for the activities.
    const totalDistance = sum(distances, way => way.totalDistance)
    return {
      statistics,
      totalTransportDistance,
      totalActivityDistance: totalDistance - totalTransportDistance,
      totalDistance,
      totalCoveredArea: sum(onLand, work => work.totalCoveredArea),
      totalCroppedCoveredArea: sum(onLand, work => work.totalCroppedCoveredArea),
      totalFullArea: sum(onLand, work => work.totalFullArea),
    }
  }
}
