/*
 * Answers the request for a farm's animals by asking the register for the feeding days of its
 * accounts, one by one. The register installed here builds its reply from the sample stables,
 * scaled to the length of the period asked for.
 */
import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { companiesOf, isEagriFilledIn } from '../../eagri/data/portal/portalAccounts.ts'
import { daysBetween } from '../../core/data/dates.ts'
import { answer } from '../../platform/server.ts'
import { EagriIZR, getAnimals, useAnimalRegister } from '../data/feedingDays.ts'
import { EagriFeedingCategories } from '../../eagri/data/codeLists/index.ts'

/** The stables of a sample farm: code of each category, and how many animals on an average day. */
const stables: Record<string, number>[] = [{ 9: 118.4, 10: 6 }, { 1: 31.5, 3: 24, 4: 38.2 }, {}]

useAnimalRegister({
  async getFeedingDays({ subjectId = '' }, from, to) {
    // The first and the last day both count.
    const days = daysBetween(from, to) + 1
    // Feeding days are the average times the days: 118.4 animals over 31 days make 3670.4, sent as
    // the text 3670.
    const category = (Kod: string, average: number) => ({
      attributes: { Kod, Popis: EagriFeedingCategories.findOne({ Kod })?.Popis ?? Kod },
      Pocet: String(Math.round(average * days)),
      PocetPriznak: 'KD',
      PrumernyDenniStav: String(average),
    })
    return {
      KrmneDnyResult: {
        Provozovna: {
          RegistracniCislo: `CZ${subjectId.slice(-8).padStart(8, '0')}`,
          NazevProvozovny: 'Kravín',
          KatastralniUzemi: 'Horní Lhota',
          Staj: stables.map((animals, i) => ({
            Staj: String(i + 1),
            Kategorie: Object.entries(animals).map(([code, count]) => category(code, count)),
          })),
        },
      },
    }
  },
})

answer(getAnimals, (from, to) => {
  const accounts = companiesOf(ownerOfFarm()).flatMap(({ eagri }) => (eagri && isEagriFilledIn(eagri) ? [eagri] : []))
  // A failed account leaves the others' results intact; without accounts the list is empty.
  return Promise.allSettled(accounts.map(account => EagriIZR.getFeedingDays(account, from, to)))
})
