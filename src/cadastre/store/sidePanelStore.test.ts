/*
 * Runs the side panel's store inside a real Vuex store, with server answers taken from a table by
 * method name. Most cases dispatch a series of actions and compare the resulting parcels as short
 * texts; others follow ticks, failures and late answers. The last table checks `uncovered` by
 * itself, without the store.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createStore, type Store } from 'vuex'
import { Failure } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { extractOf } from '../data/extracts.ts'
import type { PanelParcel } from './panelParcels.ts'
import sidePanelStore, { type SidePanelState } from './sidePanelStore.ts'
import { uncovered } from './newlyVisibleBounds.ts'

// The store takes `put` and `latest` from this module; spreading just these two sources in its
// place spares the test the rest of the browser platform.
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
}))

const LHOTA = '643205'
const plat = (plat_code: string, cadastral_area_code = LHOTA) => ({
  plat_code,
  cadastral_area_code,
  cadastral_area_name: 'Lhota [okres Jihlava]',
})
/**
 * Null stands for a flat, which the panel has to skip because it has no parcel code.
 */
const owned = (plat_code: string | null) => ({ plat_code, cadastral_community_code: LHOTA })
/**
 * The contract number doubles as `_id`, so two leases made with the same number count as one lease
 * to `addRental` and `updateRental`.
 */
const lease = (contract_number: string, ...codes: string[]) => ({
  _id: contract_number,
  contract_number,
  plats: codes.map(plat_code => ({ plat_code, cadastral_community_code: LHOTA })),
})
/**
 * The area code is part of each parcel's id, so stem 1 in two areas gives two different ids.
 */
const sheet = (number: string, kod: string, ...stems: string[]) => ({
  propertySheet: extractOf({
    LIST_TEXT: {
      TEXTY: {
        ZAHLAVI_LV: { CISLO_LV: number, KATASTR_UZEMI: { kod, nazev: 'Lhota' } },
        POZEMKY: { PARCELA: stems.map(par_cis => ({ PAR_IDENT: { parcela: { id: kod + par_cis, par_cis } } })) },
      },
    },
  }),
})

let store: Store<{ cuzkSidePanelStore: SidePanelState }>
let answers: Record<string, unknown>
// The module's `state` is a function, so each new store starts with empty lists. The answers are
// rebuilt as well, because a test may replace some of them.
beforeEach(() => {
  store = createStore<{ cuzkSidePanelStore: SidePanelState }>({
    modules: { cuzkSidePanelStore: { namespaced: true, ...sidePanelStore } },
  })
  answers = {
    Cuzk_Plats_GetUsedPlats: [plat('1'), plat('2')],
    Cuzk_Plats_GetPlatsWithoutRental: [plat('2')],
    Cuzk_Plats_GetUnusedPlats: [plat('9')],
    // a flat stands on no parcel
    Cuzk_Rentals_GetOwnRealEstates: [owned('1'), owned(null)],
  }
  // Awaiting the entry lets a test put in a plain list or a promise that resolves later. A
  // `Failure` is thrown, as a rejected call would be.
  setRoad(async ({ name }) => {
    const answer = await answers[name]
    if (answer instanceof Failure) throw answer
    return answer
  })
})

type Step = [action: string, given?: unknown]
/**
 * Each action is finished before the next begins, so the order of steps is the order in which
 * lists reach the store.
 */
async function take(steps: readonly Step[]) {
  for (const [action, given] of steps) await store.dispatch(`cuzkSidePanelStore/${action}`, given)
}
/**
 * Writes the whole record anew with one key set to false; the key must be spelled as
 * `getItemPropertyName` spells it, for example `1_643205`.
 */
const untick = (key: string) => {
  const { selectedItems } = store.state.cuzkSidePanelStore
  store.commit('cuzkSidePanelStore/setSelectedItems', { ...selectedItems, [key]: false })
}
const listed = (getter: 'parcels' | 'selectedParcels') =>
  (store.getters as Record<string, PanelParcel[]>)[`cuzkSidePanelStore/${getter}`]!
/**
 * Gives texts such as `1, lease A, sheet 13`; a parcel without a lease or a sheet is just its
 * code.
 */
const told = () =>
  listed('parcels').map(({ plat_code, plat_context, property_sheet_context: on }) =>
    [plat_code, plat_context && `lease ${plat_context}`, on && `sheet ${on}`].filter(Boolean).join(', '),
  )

/**
 * The order of the expected parcels counts too: leases come first, then the server's lists, then
 * property sheets, whatever the order of the steps.
 */
const cases: [what: string, steps: Step[], parcels: string[]][] = [
  [
    'lists that share parcels',
    [['loadUsedParcels'], ['loadParcelsWithoutRentals'], ['loadOwnRealEstates']],
    ['1', '2'],
  ],
  ['a list that is switched off again', [['loadUsedParcels'], ['loadUnUsedParcels'], ['resetUsedParcels']], ['9']],
  [
    'the first of two leases with a parcel',
    [
      ['addRental', lease('A', '1', 'St.45/2')],
      ['addRental', lease('B', 'st. 45 /2', '3')],
    ],
    ['1, lease A', 'St.45/2, lease A', '3, lease B'],
  ],
  [
    'a lease that was added twice',
    [
      ['addRental', lease('A', '1')],
      ['addRental', lease('A', '1', '2')],
    ],
    ['1, lease A'],
  ],
  [
    'a lease that was stored anew',
    [
      ['addRental', lease('A', '1')],
      ['updateRental', lease('A', '1', '2')],
    ],
    ['1, lease A', '2, lease A'],
  ],
  [
    'sheets of one number from two areas',
    [
      ['addPropertySheet', sheet('12', LHOTA, '1')],
      ['addPropertySheet', sheet('12', '643211', '1')],
    ],
    ['1, sheet 12', '1, sheet 12'],
  ],
  [
    'the later sheet of a leased parcel',
    [
      ['addRental', lease('A', '1')],
      ['addPropertySheet', sheet('12', LHOTA, '1')],
      ['addPropertySheet', sheet('13', LHOTA, '1', '2')],
    ],
    ['1, lease A, sheet 13', '2, sheet 13'],
  ],
  [
    'none of the own ones while they are left out',
    [['addRental', lease('A', '1', '2')], ['showPlatsWithoutOwnRealEstates']],
    ['2, lease A'],
  ],
  ['nothing after a reset', [['loadUsedParcels'], ['addRental', lease('A', '3')], ['reset']], []],
]
// Nothing is unticked here, so the selection must be as long as the list: whatever comes is shown
// at once.
test.each(cases)('the panel lists %s', async (_, steps, parcels) => {
  await take(steps)
  expect(told()).toEqual(parcels)
  expect(listed('selectedParcels')).toHaveLength(parcels.length)
})

// Parcel 3 stands before 2 because leases are walked first. Switching the list off drops the key
// of parcel 1 and with it the remembered false, so its return counts as a new arrival.
test('a parcel that was unticked stays so when others come, and is ticked again once it has been away', async () => {
  const chosen = () => listed('selectedParcels').map(({ plat_code }) => plat_code)
  await take([['loadUsedParcels']])
  untick(`1_${LHOTA}`)
  await take([['addRental', lease('A', '3')]])
  expect(chosen()).toEqual(['3', '2'])
  await take([['resetUsedParcels'], ['loadUsedParcels']])
  expect(chosen()).toEqual(['3', '1', '2'])
})

// The second load is left pending on purpose: its answer needs five milliseconds, and the reset
// happens before that. The load must then end without an error and without adding parcel 9.
test('a list that cannot be loaded says why, and one that was switched off meanwhile does not come', async () => {
  answers.Cuzk_Plats_GetUsedPlats = new Failure(601, 'common.unauthorized')
  await expect(take([['loadUsedParcels']])).rejects.toThrow('common.unauthorized')
  answers.Cuzk_Plats_GetUnusedPlats = new Promise(resolve => setTimeout(resolve, 5, [plat('9')]))
  const loading = take([['loadUnUsedParcels']])
  await take([['resetUnUsedParcels']])
  await loading
  expect(told()).toEqual([])
})

/**
 * The view asked about is the same in each row; only the one before it changes.
 */
const view = { west: 10, south: 10, east: 20, north: 20 }
test.each([
  ['the first one', undefined, [view]],
  ['one nearer', { west: 0, south: 0, east: 30, north: 30 }, []],
  ['one beside', { ...view, west: 7, east: 17 }, [{ ...view, west: 17 }]],
  ['one far away', { ...view, west: 30, east: 40 }, [view]],
  [
    'one across a corner',
    { west: 5, south: 5, east: 15, north: 15 },
    [
      { ...view, west: 15 },
      { west: 10, east: 15, south: 15, north: 20 },
    ],
  ],
])('of a view %s is asked for', (_, before, asked) => {
  // The order of the rectangles matters: the strip east of the overlap comes before the piece
  // north of it, which spans only 10 to 15.
  expect(uncovered(view, before)).toEqual(asked)
})
