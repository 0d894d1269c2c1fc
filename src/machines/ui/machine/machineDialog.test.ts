// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startMirror } from '../../../platform/browser.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import MachineDialog from './MachineDialog.vue'
import { usualSpeeds } from './newMachine.ts'

// The role check alone is replaced, so each role asked for is granted; the rest of the module
// stays real.
vi.mock('../../../platform/data.ts', async original => ({
  ...(await original<object>()),
  userIsInRoleOrIsCompanyAdmin: () => true,
}))

const saved: unknown[] = []
beforeEach(() => {
  startMirror()
  saved.length = 0
  setRoad(async ({ name }) => (name.startsWith('Orvana_Departments') ? { items: [] } : []))
})
afterEach(() => document.body.replaceChildren())

async function open(item: object) {
  // `push` returns the new length, so the action notes what was sent and answers true.
  const submitItem = (_: unknown, sent: unknown) => saved.push(sent) > 0
  freshStores({ machinesStore: { actions: { submitItem } } })
  const page = mount(MachineDialog, {
    attachTo: document.body,
    props: { value: true, item: item as never },
    global: { plugins: [kit()] },
  })
  await flushPromises()
  const press = async (label: string) => {
    // The dialog is drawn outside the mounted component, so buttons are sought in the whole
    // document. That is why the body is emptied after each test: a dialog left behind could be
    // found first and get the click.
    const buttons = [...document.querySelectorAll<HTMLElement>('.v-dialog button')]
    buttons.find(button => button.textContent.includes(label))!.click()
    await flushPromises()
  }
  return { page, press }
}

const tractor = { _id: 'zetor', name: 'Zetor', type: 'tractor', tracker_id: 'U1' }

test('a machine is saved by its changed fields alone, and what stood in for a missing one was nothing', async () => {
  const { press } = await open(tractor)
  await press('machines.form.addSpeed')
  await press('machines.page.save')
  // The tractor has no bands of its own, so the dialog shows the usual 0, 30 and 50, and the added
  // one is 55, five above the last.
  const speed_categories = [...usualSpeeds(), { speed: 55, color: '#000000' }]
  // `before` holds null, not the usual bands, because nothing was stored. The name and the type
  // are not sent, as nobody touched them.
  expect(saved).toEqual([{ _id: 'zetor', speed_categories, before: { speed_categories: null } }])
})

test('what a colleague changes meanwhile leaves the colours that are being set alone', async () => {
  const speed_categories = [{ speed: 0, color: '#123456' }]
  const { page, press } = await open({ ...tractor, speed_categories })
  await press('machines.form.addSpeed')
  // The new item has the bands that were there at the opening and another type. The band added
  // just before must outlive it, and `type` must not be sent, since it was not changed in this
  // dialog.
  await page.setProps({ item: { ...tractor, speed_categories, type: 'car' } as never })
  await press('machines.page.save')
  const added = { speed: 5, color: '#000000' }
  expect(saved).toEqual([
    { _id: 'zetor', speed_categories: [...speed_categories, added], before: { speed_categories } },
  ])
})
