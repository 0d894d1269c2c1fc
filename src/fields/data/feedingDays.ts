import type { FeedingDaysAnswer } from '../../core/data/feeding.ts'
import type { EagriSchema } from '../../core/data/schemas/defs.ts'
import { as, date, type Doc, Failure, method } from '../../platform/data.ts'

type Account = Doc<typeof EagriSchema>

/** How many animals a farm kept, stable by stable, as the state's register of animals counts them. */
export interface AnimalRegister {
  getFeedingDays(account: Account, from: Date, to: Date): Promise<FeedingDaysAnswer>
}

let register: AnimalRegister | undefined
/** The server says how the register is reached. */
export const useAnimalRegister = (connection: AnimalRegister): void => void (register = connection)

export const EagriIZR: AnimalRegister = {
  async getFeedingDays(account, from, to) {
    if (!register) throw new Failure(503, 'eagri.update.refused.general')
    return register.getFeedingDays(account, from, to)
  },
}

/** Animals of each company that the farm has a registry account for; a company that fails leaves the others be. */
export const getAnimals = method('Orvana_EagriNG_GetAnimals', {
  args: [date(), date()],
  may: ['animals.view', 'activities.view', 'activities.edit', 'activities.owner.edit'],
  on: 'server',
  gives: as<PromiseSettledResult<FeedingDaysAnswer>[]>(),
})
