import { as, method, record, text } from '../../platform/data.ts'

export const OwnFertilizersApi = {
  /** Whether any work has spread it: its nutrients follow what the fertiliser is said to contain. */
  isSpread: method('Orvana_UserFertilizers_IsSpread', {
    args: [record({ _id: text() })],
    may: 'enumerations.edit',
    on: 'reader',
    gives: as<boolean>(),
  }),
}
