import { inject, type InjectionKey, ref, type Ref, shallowRef } from 'vue'

/** A phone has room for one card at the top and one at the bottom. */
export interface Card {
  edge: 'top' | 'bottom'
}

/** All that are open; the one that was opened or pressed last is the last, and lies over the others. */
const openCards = shallowRef<readonly Card[]>([])

export const putAway = (card: Card): void => void (openCards.value = openCards.value.filter(other => other !== card))
export function bringToFront(card: Card): void {
  if (openCards.value.at(-1) !== card) openCards.value = [...openCards.value.filter(other => other !== card), card]
}
export const isInFront = (card: Card): boolean => openCards.value.at(-1) === card
/** Something stands there already. */
export const isTaken = (edge: Card['edge']): boolean => openCards.value.some(card => card.edge === edge)
/** Where two have no room, it waits until the one that was opened later is closed. */
export const isCovered = (card: Card): boolean =>
  openCards.value.filter(({ edge }) => edge === card.edge).at(-1) !== card

export const foldedKey: InjectionKey<Ref<boolean>> = Symbol('folded')

/** Whether the card around a component is folded to its title: what opens another one from there lets it make way. */
export const useFolded = (): Ref<boolean> => inject(foldedKey, () => ref(false), true)
