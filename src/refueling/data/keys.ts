interface Owned {
  machine?: { _id: string } | null | undefined
  trans_date: Date
  activities?: readonly unknown[] | null | undefined
}

/**
 * When a machine's last filling was that its work has burned. If it has been sold since, what it filled up until then stays
 * its, whoever gets its chip: the books of past years know its work by these litres.
 */
export const burnedUntil = (fillings: readonly Owned[], machineId: string): number =>
  Math.max(
    0,
    ...fillings
      .filter(({ machine, activities }) => machine?._id === machineId && activities?.length)
      .map(({ trans_date }) => trans_date.getTime()),
  )

/**
 * Of several machines or people whose keys one filling names, it belongs to the first one here; what is foretold before a
 * key is saved and what then happens are the same by it.
 */
export const firstOf = <K extends { _id: string }>(keyed: readonly K[]): K | undefined =>
  keyed.reduce<K | undefined>((first, each) => (first && first._id < each._id ? first : each), undefined)
