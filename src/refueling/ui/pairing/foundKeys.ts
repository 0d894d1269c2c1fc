import { byText, type Filling, type Kind, type Side } from './sides.ts'

/** A value of the fillings that a machine or a person can be paired by. */
export interface FoundKey {
  id: string
  value: string
  kind: Kind
  /** Some filling with this value is paired, by whichever key and with whomever. */
  paired: boolean
  /** How many fillings have it. */
  refueling: number
}

/** Unpaired ones first. What is found as a number plate and as an evidence number is offered as both. */
export function foundKeys(side: Side, fillings: readonly Filling[]): FoundKey[] {
  const usage = new Map<string, { paired: boolean; fillings: Set<string> }>()
  const found = new Map<string, { value: string; kind: Kind }>()
  for (const filling of fillings)
    for (const kind of side.kinds) {
      const value = filling[kind]
      if (!value) continue
      const used = usage.get(value) ?? { paired: false, fillings: new Set<string>() }
      used.paired ||= !!filling[side.of]?._id
      used.fillings.add(filling._id)
      usage.set(value, used)
      found.set(`${kind} ${value}`, { value, kind })
    }
  return [...found]
    .map(([id, { value, kind }]) => {
      const { paired, fillings: users } = usage.get(value)!
      return { id, value, kind, paired, refueling: users.size }
    })
    .sort((a, b) => Number(a.paired) - Number(b.paired) || byText(a.kind, b.kind) || byText(a.value, b.value))
}
