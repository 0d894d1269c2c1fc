import { computed, ref, shallowRef } from 'vue'
import { ColleaguesApi } from '../../../accounts/data/colleagues.ts'
import { type Following, useAnswer, userId } from '../../../platform/browser.ts'
import type { Selector } from '../../../platform/data.ts'
import { followed } from '../../../widgets/offers.ts'

interface Register<Row> {
  find(asked: Selector): { fetch(): Row[] }
}

/**
 * What the signed-in user has added to a register, and what is left of those who are no longer at the farm. What his
 * colleagues have added is offered to him as well, but only they may change it.
 */
export function useOwnRecords<Row extends { user_id?: string | undefined }>(
  following: Following,
  register: Register<Row>,
) {
  const added = computed(() => register.find({ user_id: { $ne: null }, archived: null }).fetch())
  /** As text, so that further entries ask nothing anew. */
  const others = computed(() => [...new Set(added.value.map(row => row.user_id!))].filter(id => id !== userId()).join())
  const former = useAnswer(() => (others.value ? ColleaguesApi.former.call(others.value.split(',')) : undefined))
  const isMine = ({ user_id }: Row) => user_id === userId() || !!former.value?.some(({ _id }) => _id === user_id)
  return {
    found: followed(following, () => added.value.filter(isMine)),
    colleaguesHave: computed(() => !added.value.every(isMine)),
  }
}

/** The record whose dialog is open; of a new one there is none yet. */
export function useEditing<Row>() {
  const open = ref(false)
  const record = shallowRef<Row>()
  return {
    open,
    record,
    edit(row: Row | undefined) {
      record.value = row
      open.value = true
    },
  }
}
