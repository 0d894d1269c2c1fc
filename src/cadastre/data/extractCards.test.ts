/*
 * Turns documents of the sample register into cards and looks up their names and facts by title
 * and label. The register is made once as the module loads and is shared by the tests, which only
 * read it.
 */
import { beforeAll, expect, test } from 'vitest'
import { addTexts } from '../../platform/data.ts'
import { overviewDocument, parcelDocument, sheetDocument } from '../server/sample/documents.ts'
import { sampleRegister } from '../server/sample/register.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import { type Card, overviewCards, parcelCards, sheetCards } from './extractCards.ts'
import { extractOf } from './extracts.ts'

beforeAll(() => addTexts('cs', texts))

const { sheets, parcels } = sampleRegister()
/**
 * The number alone is not enough, since sheets of different cadastral areas may share it.
 */
const sheet = (number: string) => sheets.find(each => each.number === number && each.area.c_katuz === '643205')!
const of = (title: Card['title'], cards: Card[]) => cards.filter(card => card.title === title)
/**
 * Gives undefined when the card or the fact is missing, so the expectation fails and not the
 * lookup.
 */
const value = (card: Card | undefined, label: string) => card?.facts.find(fact => fact.label === label)?.value

test('a property sheet tells whose it is and what stands on it', () => {
  const spouses = sheet('106')
  const cards = sheetCards(sheetDocument(spouses, new Date()))
  const [owners] = of('owner', cards)
  // Two names with a comma between them: spouses share one card.
  expect(owners!.name).toMatch(/^\S+ \S+, \S+ \S+$/)
  expect(value(owners, 'personalId')).toMatch(/^\d{6}\/\d{4}, \d{6}\/\d{4}$/)
  expect(value(owners, 'relation')).toBe('Vlastnické právo')
  expect(of('land', cards).map(({ name }) => name)).toEqual(spouses.parcels.map(({ plat }) => plat.plat_code))
  expect(value(of('sheet', cards)[0], 'cadastralArea')).toBe('Horní Lhota')

  const shares = of('owner', sheetCards(sheetDocument(sheet('146'), new Date())))
  // Without this the loop below would pass even if there were no owners at all.
  expect(shares.length).toBeGreaterThan(1)
  for (const owner of shares) expect(value(owner, 'share')).toMatch(/^\d+\/\d+$/)
})

test('a parcel tells its house, and a building parcel is one', () => {
  const built = parcels.find(({ use }) => use === 'building')!
  const cards = parcelCards(parcelDocument(built))
  expect(cards[0]!.name).toBe(built.plat.plat_code)
  expect(of('building', cards)).toHaveLength(1)
})

test('an overview has a card for each sheet, with the names of rights as far as they are known', () => {
  // The function names a right by its code, and gives back the code itself where it knows no name.
  const owned = overviewCards(overviewDocument('27481531', new Date()), code =>
    code === 'VLA' ? 'Vlastnické právo' : code,
  )
  expect(of('owned', owned).map(({ name }) => name)).toContain('174')
  expect(value(of('owned', owned)[0], 'relation')).toBe('Vlastnické právo')
})

test('what an extract lacks is left out', () => {
  // String stands in for the function that names rights. Cards may still come out of a gap, but
  // none with a fact on it.
  for (const read of [parcelCards, sheetCards, (extract: object) => overviewCards(extract as never, String)])
    for (const gap of [{}, extractOf({ KATASTR: { PARCELY_KN: {} }, LIST_TEXT: { TEXTY: { POZEMKY: 'x' } } })])
      expect(read(gap).flatMap(({ facts }) => facts)).toEqual([])
})
