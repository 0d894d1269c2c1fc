/** Most of the country's fields, the commonest first: by the crop register's codes. */
const COMMONEST = '105 260 96 97 104 433 434 100 110 112 259 417 93 72'.split(' ')

/** Whoever types "pšen" means the wheat that he sows, or else winter wheat, and hardly emmer. The others stay in their order. */
export function likelyFirst<C extends { value: string }>(crops: readonly C[], sownMost: readonly string[]): C[] {
  const ranks = new Map([...new Set([...sownMost, ...COMMONEST])].map((id, rank) => [id, rank]))
  const rankOf = ({ value }: C) => ranks.get(value) ?? ranks.size
  return [...crops].sort((one, other) => rankOf(one) - rankOf(other))
}

/** By its code, as far as the register of crops is there. */
export const nameAmong = (
  options: readonly { value: string; label: string }[],
  cropId: string | null | undefined,
): string | undefined => options.find(({ value }) => value === cropId)?.label
