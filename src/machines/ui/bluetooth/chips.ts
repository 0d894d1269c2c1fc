import { Users } from '../../../accounts/data/users.ts'
import { IdDevices } from '../../data/bluetooth.ts'
import { MImplements } from '../../data/implements.ts'
import type { SeenChip } from '../../data/schemas/currentTrackers.ts'

/** Units, phones and people write the same address in small letters or in capitals. */
const inCapitals = (address: string) => address.toUpperCase()

/** Who carries the chip or what it is fixed to; else its address. */
export function chipName(address: string): string {
  const mac = inCapitals(address)
  const driver = Users.findOne({ 'profile.trackerId': mac })?.profile?.name
  return driver || MImplements.findOne({ tracker_id: mac })?.name || mac
}

type Chips = Record<string, SeenChip> | undefined

/** Those that are connected now, the drivers' key fobs first. */
export function connectedChips(aggs: Chips) {
  const chips = Object.entries(aggs ?? {}).flatMap(([address, seen]) => {
    if (!seen.connected) return []
    const isDriver = !!IdDevices.findOne({ mac: inCapitals(address), type: 'user' })
    return { ...seen, address, isDriver, name: chipName(address) }
  })
  return [...chips.filter(({ isDriver }) => isDriver), ...chips.filter(({ isDriver }) => !isDriver)]
}

/** Undefined for a chip that the unit doesn't hear. */
export function signalOf(aggs: Chips, address: string): number | undefined {
  const mac = inCapitals(address)
  return Object.entries(aggs ?? {}).find(([seen]) => inCapitals(seen) === mac)?.[1].sig ?? undefined
}
