/** Every input of an activity is taken from a card, so whoever writes down work reads the cards. */
export const SEE_CARDS = [
  'stores.view',
  'activities.edit',
  'activities.owner.edit',
  'animals.edit',
  'business_economy.view',
] as const

/** What work and harvests are shown with: the names of cards, not what they hold. */
export const NAME_CARDS = [...SEE_CARDS, 'activities.view', 'fields.view'] as const

/** Saving work may need a new card. */
export const ADD_CARDS = ['stores.edit', 'activities.edit', 'activities.owner.edit', 'animals.edit'] as const

export const SEE_MOVES = ['stores.view', 'business_economy.view'] as const
