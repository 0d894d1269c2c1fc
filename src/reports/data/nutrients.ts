const NUTRIENTS = ['N', 'P', 'K', 'Ca', 'Mg', 'S', 'C', 'dry_substance', 'organic_substance'] as const
export type Nutrient = (typeof NUTRIENTS)[number]

/** Of a nutrient that nothing is known of there is no amount: that is not the same as none. */
export type Amounts = Partial<Record<Nutrient, number>>

/** What the record books add up. */
export const NutrientsFacts = {
  NUTRIENTS,
}

/** A value for each nutrient; those without one are left out. */
export function amountsOf(give: (nutrient: Nutrient) => number | undefined): Amounts {
  const amounts: Amounts = {}
  for (const nutrient of NUTRIENTS) {
    const amount = give(nutrient)
    if (amount !== undefined && Number.isFinite(amount)) amounts[nutrient] = amount
  }
  return amounts
}

/** Registers give numbers, older entries also texts such as "27,5". */
export const decimal = (value: unknown): number | undefined => {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined
  const number = typeof value === 'number' ? value : Number.parseFloat(value.replace(',', '.'))
  return Number.isFinite(number) ? number : undefined
}
