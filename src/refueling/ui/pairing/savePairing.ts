import { ColleaguesApi } from '../../../accounts/data/colleagues.ts'
import { MachinesApi } from '../../../machines/data/machines.ts'
import { RefuelingApi } from '../../data/refueling.ts'
import type { Partner, Side } from './sides.ts'

/** The server pairs the fillings anew along with the key. */
async function saveKey(side: Side, { _id, stored = null }: Partner, wanted: string): Promise<void> {
  if (side.of === 'machine') {
    // null says that there was none: what is undefined gets lost on the way
    const before: object = { refueling_machine_pairing_key: stored }
    await MachinesApi.submitMachine.call({ _id, refueling_machine_pairing_key: wanted, before })
  } else {
    const profile = wanted ? { refueling_user_pairing_key: wanted } : {}
    await ColleaguesApi.save.call({ _id, profile, before: { 'profile.refueling_user_pairing_key': stored } })
  }
}

/**
 * Gives a key to a machine or a person, and takes it from the former one. Both change together, so that a refusal leaves
 * no filling without an owner.
 */
export async function savePairing(
  side: Side,
  wanted: { selected: Partner; original?: Partner | undefined; selectedKey: string },
): Promise<void> {
  const { selected, original, selectedKey } = wanted
  const former = original?._id === selected._id ? undefined : original
  if (!former) return saveKey(side, selected, selectedKey)
  const before = { from: former.stored ?? undefined, to: selected.stored ?? undefined }
  const move = side.of === 'machine' ? RefuelingApi.moveKey : RefuelingApi.moveUserKey
  await move.call({ from: former._id, to: selected._id, key: selectedKey, before })
}
