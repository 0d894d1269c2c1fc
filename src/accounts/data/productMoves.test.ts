/*
 * Checks how device codes are written and which kind they are taken for, each row through both
 * helpers.
 */
import { expect, test } from 'vitest'
import { ProductMovesHelpers } from './given.ts'

// Eight hexadecimal digits still count as GPS, while eleven characters fit no kind.
test.each([
  ['0011aabbccdd', '00:11:AA:BB:CC:DD', 'ID'],
  ['00:11:aa:bb:cc:dd', '00:11:AA:BB:CC:DD', 'ID'],
  ['0011AABBCCDDEEFF', '00:11:AA:BB:CC:DD:EE:FF', 'LoRa'],
  ['ab-1234567', 'AB-1234567', 'GPS'],
  ['0011AABB', '0011AABB', 'GPS'],
  ['12345678901', '12345678901', undefined],
  [undefined, '', undefined],
])('%s is written %s', (code, written, kind) => {
  expect(ProductMovesHelpers.unifyItemCode(code)).toBe(written)
  expect(ProductMovesHelpers.recognizeDeviceByCode(code).short).toBe(kind)
})
