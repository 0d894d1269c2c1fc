// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Component } from 'vue'
import { instantAt } from '../../core/data/clock.ts'
import { startMirror } from '../../platform/browser.ts'
import { Failure } from '../../platform/data.ts'
import { setSent } from '../../platform/documents/browser/mirror.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import { kit } from '../../widgets/testing.ts'
import type { ChangedCrop } from '../data/cropPlan.ts'
import cropsStore from '../store/cropsStore.ts'
import CropBulkEditModal from './CropBulkEditModal.vue'
import CropEditModal from './CropEditModal.vue'

vi.mock('./usualCrops.ts', () => ({ usualCrops: () => [] }))
/**
 * Hoisted, because vi.mock is lifted above the other statements and its factory would otherwise
 * reach for a constant that is not there yet.
 */
const asked = vi.hoisted(() => vi.fn())
// Only the question before a deletion is replaced. It is recorded and never answered, so whatever
// waits for a yes does not happen.
vi.mock('../../widgets/offers.ts', async original => ({ ...(await original<object>()), askToDelete: asked }))
vi.mock('../../platform/data.ts', async original => ({
  ...(await original<object>()),
  userIsInRoleOrIsCompanyAdmin: () => true,
}))

const period = { valid_from: instantAt(2027, 3, 1), valid_to: instantAt(2027, 8, 31) }
const crop = { _id: 'a', land_area_id: 'lan', crop_id: 'wheat', fertilizer: true, ...period }

freshStores({ cropsStore })

/**
 * Answers by the name of the method. They outlive the test that set them, so a test sets anew each
 * answer that it depends on.
 */
const answers = new Map<string, (sent: unknown) => unknown>()
beforeEach(() => {
  startMirror()
  // A method without an answer here, or one whose answer is null or undefined, gives an empty
  // list.
  setRoad(async ({ name }, [sent]) => answers.get(name)?.(sent) ?? [])
})
// Dialogs are drawn into the body, outside the mounted wrapper. What is left of one would be found
// by the next test's search for buttons.
afterEach(() => document.body.replaceChildren())

function open(dialog: Component, props: object) {
  const page = mount(dialog, {
    attachTo: document.body,
    props: { showDialog: true, ...props },
    global: { plugins: [kit()] },
  })
  // Clicks the first dialog button whose text contains the label, and throws if there is none.
  // Once it resolves, the answers that were ready have been worked through.
  const press = async (label: string) => {
    const buttons = [...document.querySelectorAll<HTMLElement>('.v-dialog button')]
    buttons.find(button => button.textContent.includes(label))!.click()
    await flushPromises()
  }
  return { page, press }
}

test('the dialog of a crop closes once somebody has said that his change holds', async () => {
  const saved: unknown[] = []
  answers.set('Orvana_FieldCrops_SubmitFieldsCrop', sent => {
    // push returns the new length: the first save gives 1 and goes on to the refusal, the second
    // gives 2 and is accepted.
    if (saved.push(sent) > 1) return 'a'
    const conflict = { who: 'Jana', fields: ['fertilizer'], now: { fertilizer: null } }
    throw new Failure('common.changedMeanwhile', 'common.changedMeanwhile', conflict)
  })
  // The box starts unticked, so the click below makes a change to the very value that the refusal
  // says a colleague has changed.
  const { page, press } = open(CropEditModal, { crop: { ...crop, fertilizer: false } })
  await flushPromises()
  document.querySelector<HTMLElement>('input[name=fertilizer]')!.click()
  await press('common.buttons.save')
  // A refused save must leave the dialog open, or the choice to keep one's own value could not be
  // offered.
  expect(page.emitted('showDialogChange')).toBeUndefined()
  await press('widgets.form.keepMine')
  expect(saved).toHaveLength(2)
  expect(page.emitted('showDialogChange')).toEqual([[false]])
})

test('nobody deletes a crop of a former field from one of its parts without being told how far that reaches', async () => {
  const deleted = vi.fn()
  answers.set('Orvana_FieldCrops_RemoveFieldsCrop', deleted)
  const { press } = open(CropEditModal, { crop })
  // Puts the field into the browser's mirror. With an end in 2020 it is a former field; sent again
  // without one, it is a present field, and the open dialog has to notice.
  const setEnd = (valid_to?: Date) =>
    setSent('Orvana.Fields', 'lan', () => ({ _id: 'lan', name: 'Velké', size: 21, valid_to }))
  setEnd(instantAt(2020, 1, 1))
  await press('common.buttons.delete')
  expect(asked).toHaveBeenCalledWith(expect.objectContaining({ message: 'crops.ofFormerField' }))
  expect(deleted).not.toHaveBeenCalled()
  setEnd()
  // The same button now deletes without waiting for the recorded question, which nobody answers.
  await press('common.buttons.delete')
  expect(deleted).toHaveBeenCalledOnce()
})

test('several crops of which one was refused are saved as soon as somebody insists', async () => {
  const stored = { ...crop, fertilizer: false }
  // Refuses as long as the crop is sent with an outdated idea of what is stored. The dialog opens
  // with fertilizer true while false is stored, so the first save is refused; the second passes
  // only if its `before` has become false.
  const refusalOf = ({ before }: ChangedCrop) =>
    before.fertilizer === stored.fertilizer ? null : 'common.changedMeanwhile'
  answers.set('Orvana_CropPlan_Save', sent => (sent as ChangedCrop[]).map(refusalOf))
  // What the season holds now, from which the dialog can learn the newer value.
  answers.set('Orvana_CropPlan_OfSeason', () => [{ fieldId: 'lan', fieldCrop: stored }])
  const items = [{ landArea: { _id: 'lan', name: 'Lán' }, year: 2027, fieldCrop: crop }]
  const { page, press } = open(CropBulkEditModal, { items, action: 'edit' })
  await flushPromises()
  document.querySelector<HTMLElement>('input[name=fertilizer]')!.click()
  await press('common.buttons.save')
  expect(page.emitted('updated')).toBeUndefined()
  await press('common.buttons.save')
  expect(page.emitted('updated')).toHaveLength(1)
})

test('fields that something else grows on by now are left out, and the others saved', async () => {
  type Sent = { _id: string }[]
  const other = { ...crop, crop_name: 'Řepka' }
  // One answer for each crop sent, in the same order: the crop in the way for "lan", null for the
  // two that are free.
  answers.set('Orvana_CropPlan_FindOverlays', sent => (sent as Sent).map(({ _id }) => (_id === 'lan' ? other : null)))
  const saved: string[] = []
  // The comma notes the id and then answers null, which stands for a crop that was saved.
  answers.set('Orvana_CropPlan_Save', sent => (sent as Sent).map(({ _id }) => (saved.push(_id), null)))
  const items = ['lan', 'luh', 'louka'].map(_id => ({ landArea: { _id }, year: 2027, fieldCrop: { ...crop, _id } }))
  const { page, press } = open(CropBulkEditModal, { items, action: 'edit' })
  const isHeldUp = () => document.querySelector<HTMLButtonElement>('.v-dialog [type=submit]')!.disabled
  // The overlaps are not known as soon as the dialog opens, so this polls until the offer to leave
  // fields out appears. Until it is taken, the save button stays disabled.
  await vi.waitUntil(() => document.body.textContent.includes('crops.leaveTaken'))
  expect(isHeldUp()).toBe(true)
  await press('crops.leaveTaken')
  await vi.waitUntil(() => !isHeldUp())
  document.querySelector<HTMLElement>('input[name=fertilizer]')!.click()
  await press('common.buttons.save')
  expect(saved).toEqual(['luh', 'louka'])
  expect(page.emitted('updated')).toHaveLength(1)
})

test('what is saved of several crops by then is not told to overlap with them', async () => {
  // Hides the outer `asked` and counts the searches for overlaps instead.
  const asked = vi.fn(() => [])
  answers.set('Orvana_CropPlan_FindOverlays', asked)
  // Never settles, which keeps the dialog in the middle of saving while its items change.
  answers.set('Orvana_CropPlan_Save', () => new Promise(() => {}))
  const items = ['lan', 'luh'].map(_id => ({ landArea: { _id }, year: 2027, fieldCrop: { ...crop, _id } }))
  const { page, press } = open(CropBulkEditModal, { items, action: 'edit' })
  await vi.waitFor(() => expect(asked).toHaveBeenCalledOnce())
  document.querySelector<HTMLElement>('input[name=fertilizer]')!.click()
  await press('common.buttons.save')
  // Only setTimeout is faked, so that promises still resolve by themselves. A search put off by a
  // timer would then be run by runAllTimers, rather than after the test has ended unnoticed.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // One crop fewer, as when the first of them has been saved.
  await page.setProps({ items: items.slice(1) })
  vi.runAllTimers()
  vi.useRealTimers()
  expect(asked).toHaveBeenCalledOnce()
})
