// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { commit, startMirror } from '../../../platform/browser.ts'
import { addTexts } from '../../../platform/data.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import implementsStore from '../../store/implementsStore.ts'
import texts from '../../texts/cs.json' with { type: 'json' }
import OverviewPage from './OverviewPage.vue'

// The three counts need different Czech forms or numbers, and "Lis" matches none of the items, so
// zero is covered as well.
test.each([
  ['', '3 agregace'],
  ['Pluh', '1 agregace'],
  ['Lis', '0 agregací'],
])('a list that is narrowed to "%s" says that it shows %s', (wanted, told) => {
  addTexts('cs', texts)
  startMirror()
  // This promise never settles, so no answer from the server can replace the items that are put
  // into the store below.
  setRoad(() => new Promise(() => {}))
  freshStores({ implementsStore })
  const items = ['Pluh', 'Brány', 'Vlek'].map(name => ({ _id: name, name }))
  // The page takes its items from the store, not from props, so they have to be there before it is
  // mounted.
  commit('implementsStore/updateField', { path: 'items', value: items })
  const page = mount(OverviewPage, {
    props: {
      kind: 'implement',
      title: 'Agregace',
      filter: { type: 'implements', panel: '', chips: '' },
      // An empty `wanted` is part of every name and lets all three through.
      passes: ({ name }: { name: string }) => name.includes(wanted),
      addFirst: () => undefined,
      addFirstLabel: '',
      addFirstHelp: '',
    },
    global: { plugins: [kit()], stubs: { ListStates: true } },
  })
  expect(page.get('.page-sum').text()).toBe(told)
})
