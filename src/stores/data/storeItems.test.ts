/*
 * Checks the rules for cards and stores that plain values can settle: when two cards hold the same
 * product, which types and units forms offer, when a theme counts as mixed by the user, and how
 * branches order and filter cards.
 */
import { expect, test } from 'vitest'
import { byBranch, storeItemFilters } from './storeItemFilters.ts'
import { StoreItems } from './storeItems.ts'
import { Stores } from './stores.ts'

test.each([
  [
    'feeds of two names',
    { type: 'feeds', unit: 't', name: 'Seno' },
    { type: 'feeds', unit: 't', name: 'Siláž' },
    false,
  ],
  [
    'feeds with a capital and without',
    { type: 'feeds', unit: 't', name: 'Seno' },
    { type: 'feeds', unit: 't', name: 'seno' },
    true,
  ],
  [
    'a crop by two names',
    { type: 'crop', unit: 't', crop_id: '1', name: 'A' },
    { type: 'crop', unit: 't', crop_id: '1', name: 'B' },
    true,
  ],
  ['a crop in two units', { type: 'crop', unit: 't', crop_id: '1' }, { type: 'crop', unit: 'kg', crop_id: '1' }, false],
  ['cards without a type', { unit: 't', name: 'A' }, { unit: 't', name: 'B' }, true],
])('whether %s are the same product', (_, one, other, same) => {
  // Type and unit must agree before the product's own field is compared. Cards without a type have
  // no such field, so A and B still pass as the same.
  expect(StoreItems.isSameType(one, other)).toBe(same)
})

test('units and types are offered as the tables have them', () => {
  // Eight types are known, and products of no crop are not offered.
  expect(StoreItems.getStoreItemTypesOptions()).toHaveLength(7)
  expect(StoreItems.getStoreItemUnitsOptions('crop').map(({ value }) => value)).toEqual(['t', 'kg', 'g', 'ks', 'VJ'])
  // Every plain object inherits a `constructor` key, so a bare lookup would find something here;
  // only own keys count as types.
  expect(StoreItems.getStoreItemUnitsOptions('constructor')).toEqual([])
})

test.each([
  ['#FFFFFF', true, true],
  ['#FFFFFF', false, false],
  ['custom', false, false],
])('the theme %s, dark %s, is mixed by the user: %s', (color, dark, custom) => {
  // White is stored with dark false, so the same colour with dark true matches no theme. The word
  // "custom" matches its own entry.
  expect(Stores.isThemeCustom({ color, dark })).toBe(custom)
})

test('cards of the default branch lead, mixed with those that have none', () => {
  const created = new Date(2024, 0, 1)
  const card = (order: number, company_branch_id?: string) => ({ order, created, company_branch_id })
  const cards = [card(0, 'c'), card(0, 'b'), card(2), card(1, 'a'), card(0)]
  // Cards without a branch and those of "a" share one group, so their orders 0, 1, 2 interleave.
  expect(cards.sort(byBranch('a'))).toEqual([card(0), card(1, 'a'), card(2), card(0, 'b'), card(0, 'c')])
  const chosen = (companyBranches: string[]) => storeItemFilters({ companyBranches, defaultCompanyBranch: 'a' })
  expect(chosen(['a'])).toEqual([{ company_branch_id: { $in: ['a', null] } }])
  expect(chosen(['b'])).toEqual([{ company_branch_id: { $in: ['b'] } }])
})
