/*
 * Makes up a month's or any other span's feeding days from fixed daily averages, in the form in
 * which the register answers. The totals grow with the days asked for, while the averages stay as
 * they are in the list.
 */
import { daysBetween } from '../../../core/data/dates.ts'
import type { AnimalRegister } from '../../../fields/data/feedingDays.ts'
import { EagriFeedingCategories } from '../../data/codeLists/codeLists.ts'

/** The stables of a sample farm: code of each category, and how many animals on an average day. */
const stables: Record<string, number>[] = [{ 9: 118.4, 10: 6 }, { 1: 31.5, 3: 24, 4: 38.2 }, {}]

export const sampleAnimals: AnimalRegister = {
  async getFeedingDays({ subjectId = '' }, from, to) {
    // The last day counts too. Over 31 days an average of 118.4 makes 3670.4, given as '3670'.
    const days = daysBetween(from, to) + 1
    const category = (Kod: string, average: number) => ({
      attributes: { Kod, Popis: EagriFeedingCategories.findOne({ Kod })?.Popis ?? Kod },
      Pocet: String(Math.round(average * days)),
      PocetPriznak: 'KD',
      PrumernyDenniStav: String(average),
    })
    // The registration number is made of the subject's last eight characters, with zeros in front
    // of a shorter one: 1000120011 gives CZ00120011.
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
}
