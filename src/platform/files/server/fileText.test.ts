/*
 * Checks that `fileText` finds the encoding from the bytes alone and refuses data with control
 * signs.
 */
import { expect, test } from 'vitest'
import { fileText } from './fileText.ts'

const text = 'Číslo;Název\r\n1;Žito\r\n'
const little = Buffer.from(`\uFEFF${text}`, 'utf16le')

test.each([
  ['UTF-8', Buffer.from(text)],
  ['the code page of Windows', Buffer.from('\xC8\xEDslo;N\xE1zev\r\n1;\x8Eito\r\n', 'latin1')],
  ['UTF-16, as spreadsheets write it', little],
  ['UTF-16 with the greater byte first', Buffer.from(little).swap16()],
])('a text in %s', (_, data) => {
  expect(fileText(data)).toBe(text)
})

// The photo is no valid UTF-8 and is refused for its zero byte after the fallback; the workbook
// decodes as UTF-8 and fails on 0x03.
test.each([
  ['a photo', [0xff, 0xd8, 0xff, 0xe0, 0x00, 0x10, 0x4a, 0x46, 0x49, 0x46]],
  ['a workbook', [0x50, 0x4b, 0x03, 0x04, 0x14, 0x00]],
])('%s is no text', (_, data) => {
  expect(() => fileText(Uint8Array.from(data))).toThrow('common.noTextFile')
})
