import { Machines } from '../data/trackers.ts'
import type { OpenMap } from './openMap.ts'

/** What the window of settings is given. */
export default function settingsPanelData({ machines }: OpenMap) {
  return {
    // a change of how machines are watched counts at once
    onChange: () => machines.observe(),
    userHasMachineWithColorTheme: Machines.find({ theme: { $ne: null } }).count() > 0,
  }
}
