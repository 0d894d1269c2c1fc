import type { Module } from 'vuex'
import { store } from '../../store/browser/store.ts'

/** For tests, before each of them: the program's store with these modules as they begin. */
export function freshStores(modules: Readonly<Record<string, unknown>>): void {
  for (const [name, module] of Object.entries(modules)) {
    if (store.hasModule(name)) store.unregisterModule(name)
    store.registerModule(name, { namespaced: true, ...(module as Module<unknown, unknown>) })
  }
}
