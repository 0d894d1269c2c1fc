import { watchEffect } from 'vue'
import type { OpenMap } from '../../../map/offers.ts'
import { type Following, useSubscription } from '../../../platform/browser.ts'
import { FieldsGroups, FieldsGroupsApi } from '../../data/fieldsGroups.ts'
import { alive } from '../../data/validity.ts'

/** Waits for the answer, whatever it is; a refusal is thrown. */
const arrived = ({ ready, refused }: Following): Promise<void> =>
  new Promise((done, fail) => {
    const stop = watchEffect(() => {
      const refusal = refused()
      if (!refusal && !ready()) return
      queueMicrotask(() => stop())
      if (refusal) fail(refusal)
      else done()
    })
  })

/** Draws one outline around the fields of each group, and gives how many there are. */
export default async function showGroups({ screen }: OpenMap, isOn: boolean): Promise<number | undefined> {
  const control = screen.fam.getFieldsGroupsControl()
  control.removeAllFieldsGroups()
  if (!isOn) return undefined
  const groups = useSubscription(FieldsGroupsApi.PUB.ALL)
  try {
    await arrived(groups)
    if (!screen.isOpen()) return undefined
    const found = FieldsGroups.find(alive).fetch()
    control.removeAllFieldsGroups()
    for (const group of found) control.renderFieldsGroup(group)
    return found.length
  } finally {
    groups.stop()
  }
}
