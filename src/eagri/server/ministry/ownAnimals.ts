import { animalCategoryOf } from '../../../activities/data/decreeRules.ts'
import { dayOf, daysBetween } from '../../../core/data/dates.ts'
import type { FeedingCategory, FeedingDaysAnswer } from '../../../core/data/feeding.ts'
import { Failure, latinise, t } from '../../../platform/data.ts'
import { EagriFeedingCategories } from '../../data/codeLists/codeLists.ts'
import type { PortalAccount } from '../portal/portal.ts'
import { type Element, Refusal } from './answers.ts'
import { askMinistry } from './client.ts'
import { ownLand } from './ownLand.ts'

const isElement = (value: unknown): value is Element => typeof value === 'object' && value !== null

/**
 * The register's answer is described by its names alone: not by their case, nor by what is an attribute, an element or a
 * frame around a list.
 */
function partsOf(within: Element, name: string): Element[] {
  return Object.entries(within).flatMap(([key, value]) =>
    [value]
      .flat()
      .filter(isElement)
      .flatMap(element => (key.toLowerCase() === name ? [element] : partsOf(element, name))),
  )
}

function textOf(within: Element, ...names: string[]): string | undefined {
  for (const [key, value] of Object.entries(within)) {
    if (!names.includes(key.toLowerCase())) continue
    const said = isElement(value) && !Array.isArray(value) ? value['#text'] : value
    if (typeof said === 'string') return said
  }
  return undefined
}

const plain = (name = '') => latinise(name).replace(/\W+/g, ' ').trim()
const ages = (name = '') => (name.match(/\d+/g) ?? []).join()

/**
 * Weights and manures hang on our list of categories, and the codes of the register's own aren't published: a category is
 * known by its name, or as the only one of its animals and age. One that isn't keeps its code, marked, so that it never
 * passes for other animals.
 */
function codeOf(code: string, name: string | undefined): string {
  const known = EagriFeedingCategories.find().frozen()
  const alike = known.filter(({ Popis }) => plain(Popis) === plain(name))
  const animals = animalCategoryOf(name)
  const related = animals ? known.filter(({ Popis }) => animalCategoryOf(Popis) === animals) : []
  const ofAge = related.filter(({ Popis }) => ages(Popis) === ages(name))
  const [found] = [alike, related, ofAge].find(({ length }) => length === 1) ?? []
  // the dash parts the code from its stall
  return found?.Kod ?? `IZR${code.replace(/-/g, '')}`
}

const FEEDING_DAYS = 'KD'

function categoryOf(given: Element, days: number): FeedingCategory {
  const name = textOf(given, 'popis', 'nazev') ?? textOf(given, 'kod')
  const decimal = (...names: string[]) => textOf(given, ...names)?.replace(',', '.')
  const [count, unit] = [decimal('pocet'), textOf(given, 'pocetpriznak') ?? FEEDING_DAYS]
  const average = decimal('prumernydennistav') ?? (count && unit === FEEDING_DAYS && String(Number(count) / days))
  return {
    attributes: { Kod: codeOf(textOf(given, 'kod') ?? '', name), ...(name && { Popis: name }) },
    ...(count && { Pocet: count, PocetPriznak: unit }),
    ...(average && { PrumernyDenniStav: average }),
  }
}

function readAnimals(answer: Element, days: number): FeedingDaysAnswer {
  const premises = partsOf(answer, 'provozovna').map(premise => {
    const [name, area] = [textOf(premise, 'nazevprovozovny', 'nazev'), textOf(premise, 'katastralniuzemi')]
    return {
      RegistracniCislo: textOf(premise, 'registracnicislo', 'cz') ?? '',
      ...(name && { NazevProvozovny: name }),
      ...(area && { KatastralniUzemi: area }),
      Staj: partsOf(premise, 'staj').map(stable => ({
        Staj: textOf(stable, 'staj', 'cislo') ?? '',
        Kategorie: partsOf(stable, 'kategorie').map(category => categoryOf(category, days)),
      })),
    }
  })
  return { KrmneDnyResult: { Provozovna: premises } }
}

/** How many animals the state's register counted in the farm's stables, by the farm's own account at the ministry. */
export async function askForAnimals(account: PortalAccount, from: Date, to: Date): Promise<FeedingDaysAnswer> {
  // nothing is counted of days that are still to come, and they would lower the average
  const now = new Date()
  const last = from < now && to > now ? now : to
  try {
    const answer = await askMinistry('IZR_KMD02A', { DATUMOD: dayOf(from), DATUMDO: dayOf(last) }, account)
    return readAnimals(answer, daysBetween(from, last) + 1)
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    // a wrong account says what to do about it
    await ownLand.check(account)
    throw new Failure(502, t('eagri.animals.refused', { said: error.message.slice(0, 300) }))
  }
}
