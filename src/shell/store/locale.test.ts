// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { language } from '../../platform/data.ts'
import { writeNumber } from '../../core/data/numbers.ts'
import { followLanguage } from './locale.ts'

test('in a browser that speaks English, Czech words have Czech numbers', () => {
  vi.spyOn(navigator, 'languages', 'get').mockReturnValue(['en-US', 'de'])
  const setKit = vi.fn()
  followLanguage(setKit)
  expect([language(), setKit.mock.lastCall, writeNumber(1234.5)]).toEqual(['cs-CZ', ['cs'], '1\u00a0234,5'])
})
