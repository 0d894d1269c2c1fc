/*
 * Puts the question for a farm's animals to a test server that talks to a ministry started for the
 * tests, and checks both the answers and the reasons given for failures. One client, one ministry
 * and one set of categories serve all tests, so their order counts: the first needs a farm without
 * an account, the second enters the account, and those after it rely on that. A test that changes
 * the ministry's animals puts the former answer back.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import { addDays } from '../../../core/data/dates.ts'
import { AnimalHelpers, type FeedingDaysAnswer } from '../../../core/data/feeding.ts'
import '../../../fields/server/index.ts'
import { addTexts } from '../../../platform/data.ts'
import { settings } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import type { ServiceState } from '../../../platform/services/services.ts'
import { refusal, startMinistry, type Trouble } from '../../testing/ministry.ts'
import { EagriFeedingCategories } from '../../data/codeLists/index.ts'
import texts from '../../texts/cs.json' with { type: 'json' }
import '../index.ts'

let ministry: Awaited<ReturnType<typeof startMinistry>>
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client

beforeAll(async () => {
  addTexts('cs', texts)
  ministry = await startMinistry()
  settings.eagriHost = ministry.url
  server = await testServer()
  settings.registers = undefined
  jana = await server.person('jana@farma.cz')
  // The expected answers lean on these categories. Heifers that the register lists under 31 come
  // out as Kod 4, whose description names the same ages, while llamas match none of them and get
  // the code IZR9.
  for (const [Kod, Popis] of [
    ['9', 'Dojnice'],
    ['4', 'Jalovice od 12 do 24 měsíců'],
    ['5', 'Jalovice nad 24 měsíců'],
  ] as const)
    EagriFeedingCategories.insert({ Kod, Popis, PrumernaHmotnost: 500 })
})
// The void matters: vitest runs a function returned from beforeEach as a cleanup, and the spy is
// itself a function.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))
afterAll(async () => {
  await server.close()
  ministry.close()
})

type Answer = PromiseSettledResult<FeedingDaysAnswer>
/**
 * Months count from zero, so this is the whole of March 2026, 31 days. The averages expected below
 * follow from it: 1240 / 31 = 40 and 62 / 31 = 2.
 */
const days = [new Date(2026, 2, 1), new Date(2026, 2, 31, 23, 59)] as const
const ask = () => jana.call<Answer[]>('Orvana_EagriNG_GetAnimals', ...days)
const service = async () => {
  const all = await jana.call<ServiceState[]>('Orvana_Services_GetAll')
  return all.find(({ name }) => name === 'animals')
}
/**
 * Whatever is passed replaces that part of the ministry's valid account, so an empty object enters
 * the right one, and a key alone gives a wrong password for the right user and subject.
 */
const enter = (account: object) => {
  const { username, key: password, subjectId } = { ...ministry.account, ...account }
  return jana.call('Orvana_User_SaveEagriAccount', { name: 'Novák', eagri: { username, password, subjectId } })
}

test('a farm without an account gets no animals, and is told what is missing', async () => {
  expect(await ask()).toEqual([])
  expect(await service()).toMatchObject({ source: 'off', lacks: 'eagri.services.animalsOff' })
  // An empty answer alone could also come from a register without animals; this proves that the
  // question was never sent.
  expect(ministry.asked).not.toContain('IZR_KMD02A')
})

test('with its account a farm gets the animals that the ministry counts, by categories that are known here', async () => {
  await enter({})
  expect(await service()).toMatchObject({ source: 'real' })
  const [answer] = await ask()
  const found = (answer as PromiseFulfilledResult<FeedingDaysAnswer>).value
  expect(AnimalHelpers.getNormalizedFeedingDaysResponse(found)).toEqual([
    {
      RegistracniCislo: 'CZ57001234',
      NazevProvozovny: 'Novák & syn',
      KatastralniUzemi: 'Horní Lhota',
      Staj: [
        {
          Staj: '1',
          Kategorie: [
            {
              attributes: { Kod: '9', Popis: 'Krávy dojené' },
              Pocet: '1240',
              PocetPriznak: 'KD',
              PrumernyDenniStav: '40.00',
            },
            // the register's own code is that of our dairy cows
            { attributes: { Kod: 'IZR9', Popis: 'Lamy' }, Pocet: '62', PocetPriznak: 'KD', PrumernyDenniStav: '2.00' },
          ],
        },
        { Staj: '2', Kategorie: [] },
      ],
    },
  ])
})

test('names in capitals, codes in elements, frames around lists and a missing average change nothing', async () => {
  // Kept so that the last line of the test can restore it; the tests that follow use the same
  // ministry.
  const before = ministry.animals.answer
  ministry.animals.answer =
    '<PROVOZOVNY><PROVOZOVNA><CZ>57001234</CZ><STAJE><STAJ><CISLO>1</CISLO><KATEGORIE><KOD>31</KOD>' +
    '<POPIS>Jalovice, 12 - 24 měsíců</POPIS><POCET>62</POCET></KATEGORIE></STAJ></STAJE></PROVOZOVNA></PROVOZOVNY>'
  // The reply gives no average, so it has to be worked out from the count: 62 over the 31 days of
  // March is 2.
  expect(await ask()).toMatchObject([
    {
      value: {
        KrmneDnyResult: {
          Provozovna: [
            {
              RegistracniCislo: '57001234',
              Staj: [{ Staj: '1', Kategorie: [{ attributes: { Kod: '4' }, Pocet: '62', PrumernyDenniStav: '2' }] }],
            },
          ],
        },
      },
    },
  ])

  // a herd that stays in its stall for another month
  const [from, to] = [-30, 30].map(away => addDays(new Date(), away))
  // The span reaches from 30 days ago to 30 days ahead, yet the average must count the days up to
  // today alone: 62 / 31 = 2, whereas all 61 days would give about 1.02. The closing quote in the
  // expected text keeps such a fraction from matching.
  const [running] = await jana.call<Answer[]>('Orvana_EagriNG_GetAnimals', from, to)
  expect(JSON.stringify(running)).toContain('"PrumernyDenniStav":"2"')
  ministry.animals.answer = before
})

test.each<[string, (Trouble | undefined)[], string]>([
  ['silent', ['lost', 'down'], 'eagri.update.refused.general'],
  // the account is asked after, and holds
  ['closed', ['closed'], 'Registr zvířat údaje nevydal: „Vážení uživatelé, služba je mimo provoz“'],
  ['of another opinion on the subject', ['unknown'], 'Registr zvířat údaje nevydal: „10, Subjekt neexistuje“'],
])('the reason is told when the register is %s', async (_, troubles, reason) => {
  ministry.troubles.push(...troubles)
  expect(await ask()).toMatchObject([
    { status: 'rejected', reason: { reason: expect.stringContaining(reason) as string } },
  ])
  // A trouble left in the list would mean that the ministry was asked fewer times than the case
  // assumes, and it would also spill over into the next test.
  expect(ministry.troubles).toEqual([])
})

test('a refusal of the question is told in the register’s words, a wrong key as what it is', async () => {
  const before = ministry.animals.answer
  ministry.animals.answer = refusal('14', 'Provozovna patří jinému subjektu')
  expect(JSON.stringify(await ask())).toContain('Provozovna patří jinému subjektu')
  ministry.animals.answer = before
  // The wrong key stays saved from here on, so a test added below has to enter the account anew.
  await enter({ key: 'jiny' })
  expect(await ask()).toMatchObject([{ status: 'rejected', reason: { reason: 'eagri.update.refused.password' } }])
})
