import type { DistanceStatistics, ImplementStatistics, MachineStatistics } from '../../activities/data/questions.ts'

/** What an implement did in the chosen period: hectares and milliseconds. */
export const noWork = () => ({ totalCoveredArea: 0, totalDuration: 0 })
/** What a machine did; distances are metres. */
export const noSums = () => ({
  ...noWork(),
  totalTransportDistance: 0,
  totalActivityDistance: 0,
  totalDistance: 0,
  totalCroppedCoveredArea: 0,
  totalFullArea: 0,
})
export type ImplementSums = ReturnType<typeof noWork>
export type MachineSums = ReturnType<typeof noSums>

/** The rows of each machine or implement, by kinds of work. */
function byTypes<Row extends { _id: { activity_type: string } }>(rows: readonly Row[], idOf: (row: Row) => string) {
  const found = new Map<string, Record<string, Row>>()
  for (const row of rows) found.set(idOf(row), { ...found.get(idOf(row)), [row._id.activity_type]: row })
  return (id: string) => found.get(id) ?? {}
}

/** Driving from place to place works no land, and its way is told apart. */
const isDrive = (type: string) => type === 'transport'
const isWork = (type: string) => !isDrive(type)
const sum = <Row>(rows: Record<string, Row>, of: (row: Row) => number, counts = isWork) =>
  Object.entries(rows).reduce((total, [type, row]) => total + ((counts(type) && of(row)) || 0), 0)

/** What each implement has to add to its record. */
export function sumsByImplement(works: readonly ImplementStatistics[]) {
  const worksOf = byTypes(works, ({ _id }) => _id.implements)
  return (id: string) => {
    const statistics = worksOf(id)
    return {
      statistics,
      totalCoveredArea: sum(statistics, work => work.totalCoveredArea),
      totalDuration: sum(statistics, work => work.totalDuration),
    }
  }
}

/** What each machine has to add to its record. */
export function sumsByMachine(works: readonly MachineStatistics[], ways: readonly DistanceStatistics[]) {
  const worksOf = byTypes(works, ({ _id }) => _id.machine_id)
  const waysOf = byTypes(ways, ({ _id }) => _id.machine_id)
  return (id: string) => {
    const [statistics, distances] = [worksOf(id), waysOf(id)]
    const totalTransportDistance = sum(distances, way => way.totalDistance, isDrive)
    const totalActivityDistance = sum(distances, way => way.totalDistance)
    return {
      statistics,
      totalTransportDistance,
      totalActivityDistance,
      totalDistance: totalTransportDistance + totalActivityDistance,
      totalDuration: sum(statistics, work => work.totalDuration),
      totalCoveredArea: sum(statistics, work => work.totalCoveredArea),
      totalCroppedCoveredArea: sum(statistics, work => work.totalCroppedCoveredArea),
      totalFullArea: sum(statistics, work => work.totalFullArea),
    }
  }
}
