import { shallowRef } from 'vue'
import { onUserChange, userId } from '../../accounts/browser/session.ts'
import { same } from '../../documents/selector.ts'
import { getServices, type ServiceState } from '../services.ts'

const found = shallowRef<readonly ServiceState[]>()
let isAsking = false

function forget(): void {
  found.value = undefined
  isAsking = false
}
onUserChange(forget)

/** Asked once for everybody who looks; `anew` after somebody has entered an account. */
export function servicesNow(anew = false): readonly ServiceState[] | undefined {
  if ((anew || !isAsking) && userId()) {
    isAsking = true
    getServices.call().then(
      // who asks by what is found would else ask without end
      states => void (same(found.value, states) || (found.value = states)),
      () => void (isAsking = false),
    )
  }
  return found.value
}

/** How the farm finds one of them; nothing until all have been asked for. */
export const serviceNow = (name: string): ServiceState | undefined =>
  servicesNow()?.find(service => service.name === name)

/** Whether what this service says here was invented: `<SampleMark of="portal" />` tells people. */
export const isSample = (name: string): boolean => serviceNow(name)?.source === 'sample'
