// Stored with every card and move, so the values never change.

export const FUELS = ['diesel', 'petrol'] as const

export const ITEM_TYPES = [
  'fuel',
  'crop',
  'no_crop_product',
  'plants_protection',
  'fertilizer',
  'feeds',
  'beddings',
  'other',
] as const
export type StoreItemType = (typeof ITEM_TYPES)[number]

export const MOVE_TYPES_IN = ['harvest', 'production', 'buy', 'transfer_in'] as const
export const MOVE_TYPES_OUT = ['use', 'sell', 'transfer_out'] as const
export const MOVE_TYPES = [...MOVE_TYPES_IN, ...MOVE_TYPES_OUT] as const
export type ItemMoveType = (typeof MOVE_TYPES)[number]

export const REPEAT_TYPES = ['no_repeat', 'daily', 'weekly', 'monthly', 'yearly', 'custom'] as const

/** Into the store, and out of it. */
export const DIRECTIONS = [1, -1] as const
export type Direction = (typeof DIRECTIONS)[number]
