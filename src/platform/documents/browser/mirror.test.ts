// @vitest-environment jsdom
import { createApp, h, nextTick, shallowRef } from 'vue'
import { expect, test } from 'vitest'
import { collection, record, text } from '../../data.ts'
import { setSent, startMirror, tryOut } from './mirror.ts'

const Meadows = collection('Test.Meadows', record({ _id: text().optional(), name: text() }))
/**
 * Plays the server: whatever it sends replaces the document as a whole.
 */
const send = (_id: string, name: string) => setSent('Test.Meadows', _id, () => ({ _id, name }))

test('a long list whose rows ask for themselves is drawn once for each change', async () => {
  startMirror()
  const ids = Array.from({ length: 78 }, (_, i) => `meadow${i}`)
  ids.forEach(id => send(id, 'Louka'))
  let drawn = 0
  const turn = shallowRef(0)
  const page = document.createElement('div')
  createApp({
    render() {
      drawn++
      // Every drawing asks anew for 78 rows and the count, so the questions soon pass 200 and old
      // ones are swept out amid a drawing, which must not cause another.
      return h('ul', { title: turn.value }, [
        Meadows.find().count(),
        ...ids.map(id => h('li', Meadows.findOne(id)?.name)),
      ])
    },
  }).mount(page)

  for (let i = 1; i <= 10; i++) {
    turn.value = i
    await nextTick()
    send('meadow7', `Louka ${i}`)
    // Vue joins changes of one tick into one drawing, so each is waited for.
    await nextTick()
    expect(page.textContent).toContain(`Louka ${i}`)
  }
  // The first drawing, ten for `turn` and ten for the renamed meadow.
  expect(drawn).toBe(21)
})

test('of a document that the server has taken away nothing is shown, though a change of it still waits', () => {
  startMirror()
  send('wet', 'Mokřina')
  const change = tryOut(() => Meadows.update({ _id: 'wet' }, { $set: { name: 'Rákosí' } }))
  const added = tryOut(() => Meadows.insert({ _id: 'new', name: 'Palouk' }))
  expect(Meadows.findOne('wet')?.name).toBe('Rákosí')
  // The waiting change holds only fields laid over a document; `new` was added by its own layer
  // and needs none beneath.
  setSent('Test.Meadows', 'wet', () => undefined)
  expect(Meadows.findOne('wet')).toBeUndefined()
  expect(Meadows.findOne('new')?.name).toBe('Palouk')
  // Layers belong to the module and would outlast the test.
  for (const { drop } of [change, added]) drop()
})
