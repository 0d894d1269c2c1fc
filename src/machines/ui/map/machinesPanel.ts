import type { OpenMap } from '../../../map/offers.ts'
import type { CurrentTracker } from '../../data/currentTrackers.ts'
import type { Machine } from '../../data/machines.ts'

/** What the map gives to the list of machines beside it. */
export interface MachinesPanelData {
  machines: readonly Machine[]
  getCurrentTracker: (trackerId: string) => CurrentTracker | undefined
  /** The map follows the machine. */
  onMachineClick: (machine: Machine) => void
  onMachineFocusReset?: () => void
  focusedMachine: Machine | undefined
}

export default function machinesPanel({ machines }: OpenMap): MachinesPanelData {
  const { isMachineFocused: _, ...given } = machines.machinesPanelData()
  return given
}
