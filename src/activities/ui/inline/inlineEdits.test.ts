// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { type Component, h } from 'vue'
import { startMirror } from '../../../platform/browser.ts'
import { Failure } from '../../../platform/data.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { kit } from '../../../widgets/testing.ts'
import { ActivitiesApi } from '../../data/activities.ts'
import ActivityFuelInlineEdit from './ActivityFuelInlineEdit.vue'
import ActivityTimeInlineEdit from './ActivityTimeInlineEdit.vue'
import ActivityTypeInlineEdit from '../types/ActivityTypeInlineEdit.vue'

afterEach(() => document.body.replaceChildren())

const at = (hour: number) => new Date(2027, 0, 5, hour)
const work = {
  _id: 'a',
  activity_type: 'tilling',
  from_date: at(8),
  to_date: at(10),
  fuel: { consumed: 32.37, unit: 'l' },
}
const fromUsualTank = { ...work.fuel, store_item_id: 'usual', store_filled_in: true }
const times = { from_date: at(8), to_date: at(10) }

test.each<[string, Component, string, object, object]>([
  ['diesel', ActivityFuelInlineEdit, '33', { consumed: 32.37, unit: 'l' }, { consumed: 77 }],
  ['the tank', ActivityFuelInlineEdit, '33', fromUsualTank, { store_item_id: 'other' }],
  ['kind', ActivityTypeInlineEdit, 'spraying', { activity_type: 'tilling' }, { activity_type: 'harvesting' }],
  ['time', ActivityTimeInlineEdit, '05. 01. 2027 07:00', times, { from_date: at(6), to_date: at(9) }],
])('of %s that a colleague has told meanwhile somebody hears before his own replaces it', async (...given) => {
  const [, Edit, typed, before, theirs] = given
  startMirror()
  vi.stubGlobal('matchMedia', () => ({ matches: false }))
  const sent: unknown[] = []
  setRoad(async ({ name }, [change]) => {
    if (name === ActivitiesApi.getActivityTypesOptions.name) return [{ value: 'tilling' }, { value: 'spraying' }]
    const { before } = (change ?? {}) as { before?: object }
    if (!before) return undefined
    sent.push(before)
    // a browser takes the cursor from a field that is disabled
    ;(document.activeElement as HTMLElement).blur()
    const details = { fields: Object.keys(theirs), now: theirs, what: 'jejich' }
    if (sent.length === 1) throw new Failure('common.changedMeanwhile', undefined, details)
    return undefined
  })
  const edit = mount(Edit, {
    attachTo: document.body,
    props: { activity: Edit === ActivityFuelInlineEdit ? { ...work, fuel: before } : work },
    slots: { activator: ({ props }: { props: object }) => h('button', props, 'Změnit') },
    global: { plugins: [kit()] },
  })
  await edit.get('button').trigger('click')
  await flushPromises()
  const input = document.querySelector<HTMLInputElement>('.v-menu input')!
  input.focus()
  const cursor = document.activeElement
  const isChosen = Edit === ActivityTypeInlineEdit
  if (!isChosen) {
    input.value = typed
    for (const name of ['input', 'change']) input.dispatchEvent(new Event(name, { bubbles: true }))
    await flushPromises()
  }
  // what he sees of it by now changes nothing of what he types
  await edit.setProps({ activity: { ...work, ...(typed === '33' ? { fuel: { consumed: 77, unit: 'l' } } : theirs) } })
  const save = async () => {
    document.querySelector('.v-menu form')!.dispatchEvent(new Event('submit', { cancelable: true }))
    await flushPromises()
  }
  // a kind is saved as soon as it is chosen
  if (isChosen) edit.findComponent({ name: 'VSelect' }).vm.$emit('update:modelValue', typed)
  await (isChosen ? flushPromises() : save())
  expect(document.querySelector('.v-menu form')!.textContent).toContain('activities.finish.changedMeanwhile')
  expect(document.activeElement).toBe(cursor)
  await save()
  expect(sent).toEqual([before, { ...before, ...theirs }])
})
