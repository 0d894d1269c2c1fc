import { computed } from 'vue'
import { MachinesApi } from '../../../machines/data/machines.ts'
import { MImplementsApi } from '../../../machines/data/implements.ts'
import { useAnswer } from '../../../platform/browser.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'

/**
 * Machines and implements to which somebody can be limited. Who may not see the machines himself decides on the other
 * rights alone.
 */
export function useMachineLists(asked?: { all: true }) {
  const maySee = computed(() => userIsInRoleOrIsCompanyAdmin('machines.view'))
  const machines = useAnswer(() => (maySee.value ? MachinesApi.getAllMachines.call(asked) : undefined))
  const mImplements = useAnswer(() => (maySee.value ? MImplementsApi.getAllImplements.call(asked) : undefined))
  const lists = [machines, mImplements]
  return {
    get areSeen() {
      return maySee.value
    },
    get machines() {
      return machines.value ?? []
    },
    get mImplements() {
      return mImplements.value ?? []
    },
    /** Both are here, also while they are asked for once more. */
    get ready() {
      return !maySee.value || lists.every(list => list.value)
    },
    get failure() {
      return lists.map(list => list.state.failure).find(Boolean)
    },
    ask: () => lists.forEach(list => list.ask()),
  }
}
