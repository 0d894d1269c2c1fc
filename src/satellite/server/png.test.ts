import { expect, test } from 'vitest'
import { png, readPng } from './png.ts'

/** In two pieces, with rows that are told by their neighbours in each of the four ways. */
const written =
  'iVBORw0KGgoAAAANSUhEUgAAAAkAAAAHCAYAAADam2dgAAAAMklEQVR42g3OMWvCABCG4auJaFMkqJEiqQFBiouaWRwEwcWhVQeFri4BZ3V0LEVchIPSQcf+CMM9WVgAAACISURBVEFwc+tfcevk+Q7PcNzHfeeKiAXyIIE4SCODRzwhB59tNCRUZCjhGWWEqKCGqqQk+heJPLygiS4mSLDAJx2d09rzl+L5N2RRwB6viNEWV6I+b40xwAhv+MEUGYTQvAU6t7perKMNe9etzfRqK/2wjZ7toLE5kuyo++JsHt/4RQtH9PAnd55pLE9FzmR+AAAAAElFTkSuQmCC'

test('a picture is read as it was drawn, and one that lacks its end is none', () => {
  const pixels = Array.from({ length: 63 }, (_, i) => [(i % 9) * 20, Math.floor(i / 9) * 30, (i * i) % 251, 255])
  const drawn = { width: 9, height: 7, bands: 4, pixels: Uint8Array.from(pixels.flat()) }
  const file = Buffer.from(written, 'base64')
  expect(readPng(file)).toEqual(drawn)
  expect(readPng(png(9, 7, drawn.pixels))).toEqual(drawn)
  for (const broken of [file.subarray(0, 120), file.subarray(0, -12), Buffer.from('<html>')])
    expect(() => readPng(broken)).toThrow()
})
