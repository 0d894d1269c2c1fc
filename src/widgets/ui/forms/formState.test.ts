// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import { Failure, list, record, text } from '../../../platform/data.ts'
import { useFormState } from './formState.ts'

/**
 * These cases drive useFormState directly, with no component around it: a getter supplies the
 * stored document, set plays the typing, and faults, result or submit show what came of it. The
 * optional marks matter, since a required text that is absent becomes a fault.
 */
const Farm = record({
  _id: text().optional(),
  owner: record({ name: text(), phone: text().optional() }),
  devices: list(record({ code: text(), place: text().optional() })).optional(),
  secret: text(),
})
const stored = { _id: 'f1', owner: { name: 'Jana', phone: '602' }, secret: 'x' }

function open(document?: object) {
  const source = shallowRef(document)
  const form = useFormState({
    schema: () => Farm,
    document: () => source.value,
    // The schema requires secret, but it is left out here, so it is neither sent nor missed: a
    // blank document is told only of owner.name.
    fields: () => ['_id', 'owner.name', 'owner.phone', 'devices'],
  })
  return { source, form }
}

test('sends the fields of the form alone, and null for what was emptied', () => {
  const { form } = open(stored)
  // set turns the empty text into undefined, and result makes that null because '602' was stored
  // before.
  form.set('owner.phone', '')
  expect(form.result()).toEqual({ _id: 'f1', owner: { name: 'Jana', phone: null } })
  expect(form.changes(form.result())).toEqual({ 'owner.phone': null })
})

test('a change from elsewhere arrives, but never over what is being typed', async () => {
  const { source, form } = open(stored)
  form.set('owner.name', 'Jana N')
  // A shallowRef notices only a replaced object, hence the new one. The _id stays f1, so the
  // untouched phone follows to 777 while the typed name stands.
  source.value = { ...stored, owner: { name: 'J. Nová', phone: '777' } }
  await nextTick()
  expect(form.value('owner')).toEqual({ name: 'Jana N', phone: '777' })
  // With f2 in place of f1 even the typed name gives way, and the phone goes because this document
  // has none.
  source.value = { _id: 'f2', owner: { name: 'Karel' } }
  await nextTick()
  expect(form.value('owner')).toEqual({ name: 'Karel' })
})

test('a row that was never filled in is neither missed nor sent; one half filled in is told of', () => {
  const { form } = open(stored)
  form.set('devices', [{}, { code: 'A1' }])
  expect(form.faults).toEqual([])
  expect(form.result().devices).toEqual([{ code: 'A1' }])
  // Now row 0 holds a place but no code, so it no longer counts as blank. The fault is named by
  // its index in the working copy, not in the shortened list that is sent.
  form.set('devices.0.place', 'traktor')
  expect(form.faults.map(({ name }) => name)).toEqual(['devices.0.code'])
})

test('a row that is added begins with its choice, and was not there before', async () => {
  const sent: unknown[] = []
  const source = shallowRef({ ...stored, devices: [{ code: 'A1' }] })
  const form = useFormState({
    schema: Farm.pick('_id', 'devices'),
    document: () => source.value,
    // Both parameters are needed: the form looks at save.length and hands the edits, with before,
    // only to a save that declares two.
    save: async (_, { before }) => void sent.push(before),
  })
  form.set('devices', [...source.value.devices, {}])
  // Joining is what a field does when it is shown; here it puts the initial place into the blank
  // row.
  form.join(Symbol(), { path: 'devices.1.place', label: 'Kde', initial: () => 'traktor' })
  expect(form.value('devices.1')).toEqual({ place: 'traktor' })
  // somebody else has stored the same meanwhile
  source.value = { ...source.value }
  await nextTick()
  form.set('devices.1.code', 'B2')
  await form.submit()
  expect(sent).toEqual([{ devices: [{ code: 'A1' }] }])
})

test('what a new document lacks is told at the fields, not at the records around them', () => {
  const { form } = open()
  expect(form.faults.map(({ name }) => name)).toEqual(['owner.name'])
})

test('what an attempt to save lacked is told until something is chosen, be it beside the fields of the schema', async () => {
  const form = useFormState({
    schema: Farm.pick('_id', 'owner'),
    document: () => stored,
    save: async () => {
      throw new Failure(501, 'Vyberte prosím, proč.')
    },
  })
  // submit catches what save throws and resolves to false, so nothing has to be caught here.
  await form.submit()
  expect(form.failure).toBe('Vyberte prosím, proč.')
  form.settled()
  expect(form.failure).toBe('')
})
