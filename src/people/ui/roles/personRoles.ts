import { computed, ref, shallowReactive, watch } from 'vue'
import { RolesApi, rolesOf } from '../../../accounts/data/rolesApi.ts'
import type { User } from '../../../accounts/data/users.ts'
import { act, failureText } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { withChange } from '../../data/roleSets.ts'

interface Change {
  granted: string[]
  taken: string[]
}

/**
 * The rights of a person while somebody changes them. A switch shows at once what was wished for, and what is stored as
 * soon as the server has answered or refused. Answers come in the order of the questions, so the newest is right.
 */
export function usePersonRoles(person: () => User) {
  const stored = ref(rolesOf(person()))
  const sent = shallowReactive(new Set<Change>())
  watch(person, (now, before) => {
    stored.value = rolesOf(now)
    if (now._id !== before._id) sent.clear()
  })

  /** Others show his rights, too. */
  function reload() {
    void act('usersStore/loadUsersInCompany', { withMyAccount: true })
  }

  async function change(moved: Change): Promise<void> {
    if (!moved.granted.length && !moved.taken.length) return
    const userId = person()._id
    sent.add(moved)
    try {
      const roles = await RolesApi.changeRoles.call({ userId, ...moved })
      if (userId === person()._id) stored.value = roles
      feedback('packages.ui-machines.components.CompanyUserRolesTab.toasts.saved', 5000)
    } catch (failure) {
      feedback(failureText(failure), 5000)
    }
    sent.delete(moved)
    reload()
  }

  return {
    held: computed(() => [...sent].reduce(withChange, [...stored.value])),
    change,
    /** They were changed in another way. */
    take(roles: string[]) {
      stored.value = roles
      reload()
    },
  }
}
