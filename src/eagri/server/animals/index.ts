/*
 * Answers the question for animals with the feeding days of each filled-in account of the farm,
 * and offers the same register to the fields part of the program. Both ways go through the
 * service, which is asked at each call, so an account entered later counts without a restart.
 */
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { type AnimalRegister, getAnimals, useAnimalRegister } from '../../../fields/data/feedingDays.ts'
import { currentCaller } from '../../../platform/data.ts'
import { answer, service } from '../../../platform/server.ts'
import { companiesOf, companyWithAccount, isEagriFilledIn } from '../../data/portal/portalAccounts.ts'
import { askForAnimals } from '../ministry/ownAnimals.ts'
import { accountOf } from '../portal/update.ts'
import { sampleAnimals } from './sampleAnimals.ts'

const theAnimals = service<AnimalRegister>('animals', {
  title: 'eagri.services.animals',
  // Without a company that has an account this gives nothing to call, and the service is not real.
  real: () =>
    companyWithAccount(ownerOfFarm()) && {
      getFeedingDays: (account, from, to) => askForAnimals(accountOf(account), from, to),
    },
  sample: sampleAnimals,
  lacks: 'eagri.services.animalsOff',
})

useAnimalRegister({ getFeedingDays: async (...asked) => theAnimals().getFeedingDays(...asked) })

answer(getAnimals, (from, to) => {
  const accounts = companiesOf(ownerOfFarm()).flatMap(({ eagri }) => (eagri && isEagriFilledIn(eagri) ? [eagri] : []))
  // the ministry may be silent for minutes
  currentCaller().unblock()
  // Each account settles for itself, so one refusal doesn't hide the animals of the others;
  // without accounts the list is empty.
  return Promise.allSettled(accounts.map(account => theAnimals().getFeedingDays(account, from, to)))
})
