/*
 * Cuts each part of the font and compares the kept characters with the whole file, as outlines:
 * plain, with "tnum", and bold.
 */
import * as fontkit from 'fontkit'
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { cut, original, parts } from './fonts.ts'

test.each(parts)('each sign kept of "%s" is drawn as before', part => {
  const { file, characters } = cut(part)
  const [whole, small] = [readFileSync(original(part)), file].map(each => fontkit.create(each) as fontkit.Font)
  // Two empty lists would be equal, too.
  expect(characters.length).toBeGreaterThan(20)
  const drawn = (font: fontkit.Font, features?: string[]) =>
    characters.map(code => font.layout(String.fromCodePoint(code), features).glyphs[0]!.path.toSVG())
  expect(drawn(small!)).toEqual(drawn(whole!))
  expect(drawn(small!, ['tnum'])).toEqual(drawn(whole!, ['tnum']))
  const bold = [whole!, small!].map(font => drawn(font.getVariation({ wght: 700 })))
  expect(bold[1]).toEqual(bold[0])
  // Shows that the weight changes the outlines at all.
  expect(bold[1]).not.toEqual(drawn(small!))
})
