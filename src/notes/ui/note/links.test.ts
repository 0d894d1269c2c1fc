import { expect, test } from 'vitest'
import { openable } from './links.ts'

test.each([
  ['https://www.example.com/a?b=1', 'https://www.example.com/a?b=1'],
  [' www.example.com/cenik ', 'https://www.example.com/cenik'],
  ['mailto:jana@farma.cz', 'mailto:jana@farma.cz'],
  ['javascript:alert(1)', undefined],
  ['java\nscript:alert(1)', undefined],
  ['data:text/html,<script>', undefined],
  ['ceník u Nováka', undefined],
  ['', undefined],
  [null, undefined],
])('%j opens %j', (link, address) => expect(openable(link)).toBe(address))
