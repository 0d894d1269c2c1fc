import { inject, type InjectionKey, ref, type Ref, shallowRef } from 'vue'

/** The card that was opened or pressed last lies over the others. */
export const frontCard = shallowRef<symbol>()

export const foldedKey: InjectionKey<Ref<boolean>> = Symbol('folded')

/** Whether the card around a component is folded to its title: what opens another one from there lets it make way. */
export const useFolded = (): Ref<boolean> => inject(foldedKey, () => ref(false), true)
