// What other areas may use of machines' screens and stores.
export { machinesMutationTypes } from './store/mutationTypes.ts'
export type { ListedMachine, MachinesFilter, MachinesState } from './store/machinesStore.ts'
export { telematicsMutationTypes } from './store/tracks/mutationTypes.ts'
export { default as LatestWorks } from './ui/machine/LatestWorks.vue'
export { default as DeviceConnection } from './ui/DeviceConnection.vue'
