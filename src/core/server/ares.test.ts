/*
 * Looks up firms through the published method, first among the samples and then against a small
 * HTTP server that plays the business register. The tests depend on their order: the second one
 * switches the registers to real, and those after it rely on that. Requests reaching the server
 * are collected, which shows when a lookup was answered without it.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { answerTo } from '../../platform/link/server/bodies.ts'
import type { ServiceState } from '../../platform/data.ts'
import { asUser, settings } from '../../platform/server.ts'
import { companyNumber, type GovData } from '../data/companyLookup.ts'
import './ares.ts'

/**
 * Keyed by the last part of the requested address. An object is sent as JSON, a number becomes the
 * status of an error in JSON, and 'page' gives a 404 in HTML; a number not listed gets a 404 in
 * JSON.
 */
const firms = new Map<string, object | number | string>([
  [
    '00012343',
    {
      ico: '00012343',
      obchodniJmeno: 'Statek Vymyšlený s.r.o.',
      dic: 'CZ00012343',
      pravniForma: '112',
      sidlo: {
        kodStatu: 'CZ',
        nazevObce: 'Mičovice',
        nazevCastiObce: 'Jáma',
        cisloDomovni: 12,
        psc: 38422,
        textovaAdresa: 'Jáma 12, 38422 Mičovice',
      },
    },
  ],
  ['00045675', { ico: '00045675', obchodniJmeno: 'Bez obce', sidlo: { textovaAdresa: 'Někde 1, 10000 Praha' } }],
  ['12345679', 503],
  // a page of somebody in between answers everything with the same
  ['76543218', { ico: '00012343', obchodniJmeno: 'Jiná firma' }],
  ['22222227', { ico: '22222227', obchodniJmeno: 'Bývalá s.r.o.', datumZaniku: '2020-01-31' }],
  ['33333335', 'page'],
])
/**
 * Never emptied between tests, so the later ones compare with the length they found.
 */
const asked: string[] = []
let register: Server

// Port 0 lets the system choose a free one, which is known only once the server listens; the
// setting therefore has to come after the wait.
beforeAll(async () => {
  register = createServer(({ url = '' }, response) => {
    asked.push(url)
    const firm = firms.get(url.split('/').at(-1)!) ?? 404
    if (firm === 'page') return response.writeHead(404).end('<html>Not found</html>')
    response.writeHead(typeof firm === 'number' ? firm : 200, { 'content-type': 'application/json' })
    response.end(JSON.stringify(typeof firm === 'number' ? { kod: 'CHYBA', popis: 'Chyba' } : firm))
  })
  await new Promise<void>(listening => register.listen(0, '127.0.0.1', listening))
  settings.aresUrl = `http://127.0.0.1:${(register.address() as AddressInfo).port}/rest`
})
afterAll(() => register.close())

const lookUp = (number: string) => answerTo('Orvana_GetGovData')!(number) as Promise<GovData | undefined>
const told = async (number: string) => {
  const { data, vat } = (await lookUp(number))!
  return [data.name, data.address.ruian.formatted.join(', '), vat?.data.dic]
}

// Numbers may be typed with spaces or without leading zeros: 45675 finds the firm 00045675. The
// empty list of requests proves that the server was not involved.
test.each([
  ['a street', '45675', 'Agro Vysočina s.r.o.', 'Havlíčkova 112/5, 58601 Jihlava', 'CZ00045675'],
  [
    'a village without streets',
    '123 45 679',
    'Zemědělské družstvo Dolní Lhota',
    'Dolní Lhota 48, 58813 Dolní Lhota',
    'CZ12345679',
  ],
  ['a person who pays no VAT', '76543218', 'Karel Beneš', 'Nádražní 27, 67521 Okříšky', ''],
])('the sample farm finds the firms of its village: %s', async (_, number, ...firm) => {
  expect(await told(number)).toEqual(firm)
  expect(asked).toEqual([])
})

// Both spellings of 12343 lead to a single request. An answer carrying another firm's number is
// refused like a failure, with 503. Nonsense never reaches the server: in 11111111 the weights 8
// to 2 add up to 35, which leaves 2 when divided by 11, so the check digit must be 9.
test('everybody else is answered by the register, which is asked for a firm once a day', async () => {
  settings.registers = 'real'
  vi.spyOn(console, 'warn').mockReturnValue()
  const firm = ['Statek Vymyšlený s.r.o.', 'Jáma 12, 38422 Mičovice', 'CZ00012343']
  expect(await told('12343')).toEqual(firm)
  expect(await told('00012343')).toEqual(firm)
  expect(await told('45675')).toEqual(['Bez obce', 'Někde 1, 10000 Praha', ''])
  expect(await lookUp('11111119')).toBeUndefined()
  for (const number of ['12345679', '76543218']) await expect(lookUp(number)).rejects.toMatchObject({ error: 503 })
  expect(asked.map(url => url.replace('/rest/ekonomicke-subjekty/', ''))).toEqual([
    '00012343',
    '00045675',
    '11111119',
    '12345679',
    '76543218',
  ])
  for (const nonsense of ['11111111', '../ares', '', '123456789']) expect(await lookUp(nonsense)).toBeUndefined()
  expect(asked).toHaveLength(5)
})

// A failed lookup turns the state off, and looking up a firm that doesn't exist turns it back: an
// unknown number is still an answer.
test('settings call the register connected as long as it answers', async () => {
  const state = async () =>
    ((await answerTo('Orvana_Services_GetAll')!()) as ServiceState[]).find(({ name }) => name === 'businessRegister')
  await expect(lookUp('12345679')).rejects.toMatchObject({ error: 503 })
  expect(await state()).toMatchObject({ source: 'off', lacks: 'common.businessRegisterDown' })
  await lookUp('11111119')
  expect(await state()).toMatchObject({ source: 'real' })
})

// Of ten consecutive numbers one has the right check digit, so 3000 leave 300 to look up, more
// than the 200 that get through. The refusals are settled rather than thrown, so that the requests
// can be counted. The last number then passes from a second address, which shows that the limit is
// kept per address.
test('whoever looks up all firms of the country is refused before the register shuts out everybody', async () => {
  const before = asked.length
  const numbers = Array.from({ length: 3000 }, (_, i) => String(40_000_000 + i)).filter(number => companyNumber(number))
  const refused = await asUser(undefined, () => Promise.allSettled(numbers.map(lookUp)), '10.1.1.1')
  expect(refused.at(-1)).toMatchObject({ reason: { error: 429 } })
  expect(asked.length - before).toBe(200)
  expect(await asUser(undefined, () => lookUp(numbers.at(-1)!), '10.1.1.2')).toBeUndefined()
  expect(asked.length - before).toBe(201)
})

// The HTML 404 must end in an error: taken for the register's own 404, it would report an existing
// firm as unknown.
test('a firm that has ended is told as such, and a page that is missing says nothing of a firm', async () => {
  await expect(lookUp('22222227')).rejects.toMatchObject({ error: 410, reason: 'core.businessRegister.ended' })
  await expect(lookUp('33333335')).rejects.toMatchObject({ error: 503 })
})
