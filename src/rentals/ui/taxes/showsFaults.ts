import type { InjectionKey, Ref } from 'vue'

/** Counts how often somebody wanted the return although something in it was wrong: each time its lines open. */
export const showsFaults: InjectionKey<Ref<number>> = Symbol('faults of the return')
