/*
 * Checks how replies of the fertiliser register are read and what the request says, on texts alone
 * and without a network.
 */
import { expect, test } from 'vitest'
import { fertilizersIn, requestText } from './fertilizerService.ts'

const reply = (content: string) =>
  `<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"><s:Body><v:Response xmlns:v="urn:v">${content}</v:Response></s:Body></s:Envelope>`

// The cases fix what a reader of XML easily loses: the zeros of ID 007, an escaped ampersand, and
// a list even where there is a single record or no NS. A refusal must give null, which differs
// from an empty register.
test.each([
  [
    'several fertilisers',
    '<v:ResponseContent><r:RESPONSE><r:HNOJIVO ID="007" NAZ="Ledek &amp; síra"><r:NS KOEF="40"/><r:NS KOEF="60"/></r:HNOJIVO><r:HNOJIVO ID="8" NAZ="Hnůj"/></r:RESPONSE></v:ResponseContent>',
    [
      { attributes: { ID: '007', NAZ: 'Ledek & síra' }, NS: [{ KOEF: '40' }, { KOEF: '60' }] },
      { attributes: { ID: '8', NAZ: 'Hnůj' }, NS: [] },
    ],
  ],
  [
    'a single one',
    '<v:ResponseContent><r:RESPONSE><r:HNOJIVO ID="8"/></r:RESPONSE></v:ResponseContent>',
    [{ attributes: { ID: '8' }, NS: [] }],
  ],
  ['a refusal', '<v:Error>Služba není dostupná</v:Error>', null],
])('%s', (_, content, items) => {
  expect(fertilizersIn(reply(content))).toEqual(items)
})

test('the request names the service and asks for the data', () => {
  const text = requestText('example.cz')
  expect(text).toContain('vOKOid="RHN_GHN01D"')
  expect(text).toMatch(/<rhn:REQUEST xmlns:rhn="[^"]+\/RHN_GHN01D"><rhn:GETDATA>1<\/rhn:GETDATA><\/rhn:REQUEST>/)
})
