/*
 * Compares what textAsMarkup makes of a text with the whole markup expected, both where an address
 * ends and how signs around it are escaped.
 */
import { expect, test } from 'vitest'
import { textAsMarkup } from './mail.ts'

/**
 * Escapes nothing itself, so a case whose address holds & has to pass it as &#38; already.
 */
const link = (address: string) => `<a href="${address}">${address}</a>`

test.each([
  ['a full stop ends the sentence', 'Stroj je na https://a.cz/mapa.', `Stroj je na ${link('https://a.cz/mapa')}.`],
  ['dots inside belong to it', 'https://a.cz/x.pdf, strana 2', `${link('https://a.cz/x.pdf')}, strana 2`],
  ['in brackets', '(viz https://a.cz/?a=1&b=2)', `(viz ${link('https://a.cz/?a=1&#38;b=2')})`],
  ['in quotes', '„https://a.cz/“ a "https://b.cz"', `„${link('https://a.cz/')}“ a &#34;${link('https://b.cz')}&#34;`],
  [
    'markup of somebody else',
    '<b>Zetor</b>\nhttps://a.cz',
    `&#60;b&#62;Zetor&#60;/b&#62;<br>\n${link('https://a.cz')}`,
  ],
])('a text as markup: %s', (_, text, markup) => {
  expect(textAsMarkup(text)).toBe(markup)
})
