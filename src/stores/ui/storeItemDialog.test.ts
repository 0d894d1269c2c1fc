// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startMirror, stateOf } from '../../platform/browser.ts'
import { connect, standInWith } from '../../platform/link/browser/link.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import { Line } from '../../platform/testing/browser/line.ts'
import { DialogFrame } from '../../widgets/offers.ts'
import { kit } from '../../widgets/testing.ts'
import storesStore from '../store/storesStore.ts'
import StoreItemDialog from './StoreItemDialog.vue'

// A method without an entry in `answers` gets an empty list, so the dialog's other questions need
// no set-up. The table stands further down, yet it is read only when a call is made, after the
// whole module has run.
beforeEach(() => {
  startMirror()
  freshStores({ storesStore })
  setRoad(async ({ name }) => answers[name] ?? [])
})
afterEach(() => document.body.replaceChildren())

const answers: Record<string, unknown> = {
  Orvana_StoreItems_GetStoreItems: [{ type: 'fertilizer' }],
  Orvana_EagriNG_GetFertilizerById: { CH_N: 27, TYP_MJ: 'H' },
  Orvana_UserFertilizers_GetSelectOptions: [{ value: 'ledek', text: 'Ledek (Lovochemie)' }],
}

test('a new card begins as others in its store, and takes its unit and name from its product', async () => {
  const page = mount(StoreItemDialog, {
    attachTo: document.body,
    props: { value: true, storeId: 'sklad' },
    global: { plugins: [kit()] },
  })
  await flushPromises()
  // These are the form's live values, so writing to them stands for the user's input. Each write
  // needs a flush before the dialog's reactions can be read.
  const { values } = page.findComponent(DialogFrame).props('form') as { values: Record<string, unknown> }
  expect(values).toMatchObject({ type: 'fertilizer', unit: 't' })
  values.fertilizer_id = 'ledek'
  await flushPromises()
  expect(values).toMatchObject({ unit: 'kg', name: 'Ledek' })
  expect(document.body.textContent).toContain('stores.card.unitReplaced')
  // Another type must undo what the product brought: its id goes, the unit becomes that of fuel,
  // and the notice about the replaced unit disappears.
  values.type = 'fuel'
  await flushPromises()
  expect(values).toMatchObject({ unit: 'l', fuel: 'diesel', fertilizer_id: undefined })
  expect(document.body.textContent).not.toContain('stores.card.unitReplaced')
})

test('a card that was begun without a signal finds its products once there is one', async () => {
  vi.stubGlobal('WebSocket', Line)
  connect('ws://farm', async () => {})
  standInWith({ at: new Date(), subscriptions: new Map(), documents: [], answer: () => undefined })
  // The products' answer is taken out of the table, so the first road gives an empty list for it,
  // and it is kept as `known` to compare with at the end.
  const { Orvana_UserFertilizers_GetSelectOptions: known, ...others } = answers
  setRoad(async ({ name }) => others[name] ?? [])
  mount(StoreItemDialog, { props: { value: true, storeId: 'sklad' }, global: { plugins: [kit()] } })
  await flushPromises()
  const offered = () => stateOf('storesStore').selectOptions.fertilizers.items
  expect(offered()).toEqual([])
  // The full answers must be in place before the line greets, or a question asked on greeting
  // would still meet the road without products. Nothing touches the dialog in between, so the list
  // has to fill by itself.
  setRoad(async ({ name }) => answers[name] ?? [])
  await Line.last.greet()
  await flushPromises()
  expect(offered()).toEqual(known)
})
