import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { answerTo } from '../../platform/link/server/bodies.ts'
import './ares.ts'
import { AresDataFetcher } from './aresFetcher.ts'

const samples = join(import.meta.dirname, 'ares')
const asked: string[] = []
let server: Server
let register: AresDataFetcher

beforeAll(async () => {
  server = createServer((request, response) => {
    asked.push(request.url!)
    const number = new URL(request.url!, 'http://register').searchParams.get('ico')
    if (number === '12345679') response.end(readFileSync(join(samples, '12345679.xml')))
    else
      response.end(
        '<are:Ares_odpovedi><are:Odpoved><are:Pocet_zaznamu>0</are:Pocet_zaznamu></are:Odpoved></are:Ares_odpovedi>',
      )
  })
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening))
  register = new AresDataFetcher(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, samples)
})
afterAll(() => server.close())

const lookUp = (number: string) => answerTo('Orvana_GetGovData')!(number) as Promise<unknown>

test('a company is found with its address and VAT number', async () => {
  expect(await lookUp('45675')).toEqual({
    data: {
      name: 'Agro Vysočina s.r.o.',
      address: {
        ruian: {
          formatted: ['Havlíčkova 112/5', '58601 Jihlava'],
          data: { city: 'Jihlava', postal_code: '58601' },
        },
      },
    },
    vat: { data: { dic: 'CZ00045675' } },
  })
})

test.each([
  ['a village without streets', '123 45 679', 'Dolní Lhota 48', 'CZ12345679'],
  ['a person, whose VAT number is not public', '76543218', 'Nádražní 27', ''],
])('%s', async (_, number, street, dic) => {
  expect(await lookUp(number)).toMatchObject({
    data: { address: { ruian: { formatted: [street, expect.any(String)] } } },
    vat: { data: { dic } },
  })
})

test.each(['11111119', '11111111', '../ares', '', '123456789'])('no company has the number "%s"', async number => {
  expect(await lookUp(number)).toBeUndefined()
})

test('the register is asked for the address, by digits alone', async () => {
  expect(await register.getAdress('12345679')).toMatchObject({ PSC: '58813', Adresa_UIR: { Cislo_domovni: '48' } })
  await expect(register.getAdress('11111119')).rejects.toThrow('are:Identifikace')
  await expect(register.getAdress('1&x=/../')).rejects.toThrow(TypeError)
  expect(asked).toEqual(['/cgi-bin/ares/darv_std.cgi?ico=12345679', '/cgi-bin/ares/darv_std.cgi?ico=11111119'])
})
