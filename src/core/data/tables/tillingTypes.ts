import { textTable } from '../../../platform/data.ts'

const nameOf = textTable('packages.farm-lib.TillingTypes.', ['1', '2', '3', '4', '5', '6', '7', '8', '9', '10'])

const kind = <N extends 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10>(value: N) => ({
  value,
  get label() {
    return nameOf(`${value}`)
  },
})

const ALL = [kind(1), kind(2), kind(3), kind(4), kind(5), kind(6), kind(7), kind(8), kind(9), kind(10)] as const

/** Ways to till the soil, as an activity stores them in `tilling_type`; each label is read in the user's language. */
export const TillingTypes = {
  ALL,
  getLabel: (value: unknown): string => ALL.find(type => type.value === value)?.label ?? '',
}
