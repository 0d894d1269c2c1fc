// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { EagriFeedingCategories } from '../../../eagri/data/codeLists/codeLists.ts'
import { startMirror } from '../../../platform/browser.ts'
import { setSent } from '../../../platform/documents/browser/mirror.ts'
import { kit } from '../../../widgets/testing.ts'
import FeedingCategoriesSearchPanel from './FeedingCategoriesSearchPanel.vue'

test('without a signal animals are chosen by hand, and nothing pretends that the register is about to answer', () => {
  startMirror()
  // The record is put in place as if it had been sent earlier, so there is something to choose
  // from without a connection.
  setSent(EagriFeedingCategories.name, 'cow', () => ({ _id: 'cow', Kod: '71', Popis: 'Krávy' }))
  const panel = mount(FeedingCategoriesSearchPanel, {
    props: { loading: true, onItemClick() {} },
    global: { plugins: [kit()], stubs: { SampleMark: true } },
  })
  // Although `loading` is passed as true, no progress bar may run. The status has to name the wait
  // for a connection instead, while the known category stays in the list.
  expect(panel.find('.v-progress-linear').exists()).toBe(false)
  expect(panel.get('[role=status]').text()).toBe('common.waitsForConnection')
  expect(panel.text()).toContain('Krávy')
})
