/**
 * Of several machines or people whose keys one filling names, it belongs to the first one here; what is foretold before a
 * key is saved and what then happens are the same by it.
 */
export const firstOf = <K extends { _id: string }>(keyed: readonly K[]): K | undefined =>
  keyed.reduce<K | undefined>((first, each) => (first && first._id < each._id ? first : each), undefined)
