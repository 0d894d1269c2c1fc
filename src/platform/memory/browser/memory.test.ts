// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Line, worked } from '../../testing/browser/line.ts'
import type { Memory } from './memory.ts'

vi.stubGlobal('WebSocket', Line)
// The pages of one test share this storage on purpose, while those of two tests must not.
beforeEach(() => localStorage.clear())
afterEach(() => vi.restoreAllMocks())

const today = new Date('2026-05-04T22:00:00Z')
/**
 * One publication is ready and one refused, to tell both apart later. Its moment decides what
 * counts as news: rememberStored stamps entries by the clock, and recall adds those stamped at or
 * after it.
 */
const known: Memory = {
  at: new Date('2026-05-04T20:00:00Z'),
  subscriptions: { Barns: null, Wages: { error: 601, reason: 'no', message: '' } },
  documents: [['Test.MemoryBarns', [{ _id: 'b', name: 'Kolna', size: 3 }]]],
  answers: [['Barns_Kinds', [{ day: today }], { result: ['zděná'] }]],
}

/** The program in a new page, with this person signed in on the device. */
async function openPage(person: string) {
  // Modules are loaded afresh, so nothing held in variables survives, while localStorage stays.
  // Calling openPage twice is therefore like loading the page again on the same device.
  vi.resetModules()
  const [
    memory,
    storage,
    link,
    { collection, record, text, number, call },
    { startMirror },
    { openRoad },
    { revocable },
  ] = await Promise.all([
    import('./memory.ts'),
    import('../../storage/browser/storage.ts'),
    import('../../link/browser/link.ts'),
    import('../../data.ts'),
    import('../../documents/browser/mirror.ts'),
    import('../../link/browser/calls.ts'),
    import('../../link/browser/revocable.ts'),
  ])
  const fields = { _id: text().optional(), name: text(), size: number().optional() }
  const Barns = collection('Test.MemoryBarns', record(fields))
  startMirror()
  openRoad()
  await storage.keepFor(person)
  // Barns are read from the page's own collection, so tests see what a form would find there, not
  // what the memory holds.
  return { ...memory, ...link, call, revocable, barns: () => Barns.find().fetch() }
}

// The last look is by the same person who was remembered: it finds nothing, as petr's visit has
// removed the memory and not merely hidden it.
test('it is told to nobody but its person, and is gone once somebody else was here', async () => {
  await (await openPage('jana')).remember(known)
  expect((await (await openPage('jana')).recall())?.documents).toEqual(known.documents)
  expect(await (await openPage('petr')).recall()).toBeUndefined()
  expect(await (await openPage('jana')).recall()).toBeUndefined()
})

test('it is told to nobody else, though a killed browser believes that he is still here', async () => {
  await (await openPage('petr')).remember(known)
  // Only the note of whose storage it is gets changed by hand; what is stored still comes from
  // petr. The note alone must not be enough to open it.
  localStorage.setItem('orvana.keptFor', 'jana')
  expect(await (await openPage('jana')).recall()).toBeUndefined()
})

test('it speaks for the server until that is there, whose word then holds', async () => {
  await (await openPage('jana')).remember(known)
  const page = await openPage('jana')
  const [barns, wages, others] = ['Barns', 'Wages', 'Others'].map(name => page.subscribeByName(name, [1]))
  // Asked for another day than the remembered answer. Dates are levelled before questions are
  // compared, so both count as the same question.
  const asked = page.call('Barns_Kinds', { day: new Date('2026-05-05T22:00:00Z') })
  // The subscriptions and the call above were already waiting and are settled from memory now; the
  // subscription to Barns below comes later and is ready too. Others is not in the memory, so it
  // goes on waiting.
  page.standInWith((await page.recall())!)
  expect([barns!.ready(), wages!.refused()?.error, others!.ready()]).toEqual([true, 601, false])
  expect([page.subscribeByName('Barns', []).ready(), await asked]).toEqual([true, ['zděná']])
  expect(page.barns()).toEqual([{ _id: 'b', name: 'Kolna', size: 3 }])

  page.connect('ws://farm', async () => {})
  await Line.last.greet()
  // The greeting ends the remembering, but the old barn stays in sight: the server has not yet
  // said what there is, and an empty list would look like an answer.
  expect([page.isRemembering(), page.barns().length]).toEqual([false, 1])
  Line.last.tell({ msg: 'added', collection: 'Test.MemoryBarns', id: 'c', fields: { name: 'Seník' } })
  const subs = Line.last.heard.flatMap(message => (message.msg === 'sub' ? [message.id] : []))
  // Once all subscriptions are ready, barn b goes, as the server has not named it, and only c is
  // left.
  Line.last.tell({ msg: 'ready', subs })
  await worked()
  expect(page.barns()).toEqual([{ _id: 'c', name: 'Seník' }])
})

test('what was stored since then is a part of it, until the server is asked anew', async () => {
  const page = await openPage('jana')
  // Imported after openPage, so that it is the very list that memory.ts of this page reads. An
  // import at the top of the file would give another copy, and what is pushed there would go
  // unnoticed.
  const { areas } = await import('../../areas/browser/area.ts')
  const take = (kinds: string[], kind: string) => [kind, ...kinds]
  // What Barns_Build returns is put in front of the remembered answer of Barns_Kinds. No area
  // names Barns_Paint, so rememberStored drops it and it changes nothing below.
  const stored = { Barns_Build: { in: 'Barns_Kinds', take } }
  const kept = { subscriptions: () => [], answers: () => [], stored }
  ;(areas as unknown[]).push({ name: 'barns', keeps: () => Promise.resolve({ default: kept }) })
  await page.remember(known)
  await page.rememberStored('1', 'Barns_Build', 'dřevěná')
  await page.rememberStored('2', 'Barns_Paint', 'červená')
  const kinds = async () => (await page.recall())?.answer('Barns_Kinds', [{ day: today }])
  expect(await kinds()).toEqual({ result: ['dřevěná', 'zděná'] })
  // One millisecond ahead, as remember removes only what is strictly older than the new memory: an
  // entry stored within the same millisecond would otherwise stay and be added again.
  await page.remember({ ...known, at: new Date(Date.now() + 1) })
  expect(await kinds()).toEqual({ result: ['zděná'] })
})

test('what screens have shown of a collection since then holds, and is there though the farm had none before', async () => {
  const page = await openPage('jana')
  const { areas } = await import('../../areas/browser/area.ts')
  // The names alone matter here: rememberStored keeps what is listed under shown, and the test
  // hands over the documents itself.
  const shown = { 'Test.MemoryBarns': () => [], 'Test.MemorySilos': () => [] }
  const kept = { subscriptions: () => [], answers: () => [], shown }
  ;(areas as unknown[]).push({ name: 'barns', keeps: () => Promise.resolve({ default: kept }) })
  await page.remember(known)
  await page.rememberStored('1', 'Test.MemoryBarns', [{ _id: 'b', name: 'Stodola' }])
  await page.rememberStored('2', 'Test.MemorySilos', [{ _id: 's', name: 'Silo' }])
  const memory = (await page.recall())!
  page.standInWith(memory)
  // The shown barn had no size. Its name wins, as recall puts what was shown before what was
  // remembered, and the size of 3 still comes from the older copy.
  expect(page.barns()).toEqual([{ _id: 'b', name: 'Stodola', size: 3 }])
  expect(memory.documents).toContainEqual(['Test.MemorySilos', [{ _id: 's', name: 'Silo' }]])
})

test('what was deleted here since then, or is about to be, is not told any more', async () => {
  const page = await openPage('jana')
  const { areas } = await import('../../areas/browser/area.ts')
  const barns = ['a', 'b', 'c'].map(_id => ({ _id, name: _id }))
  // The finder works on its own remembered answer and adds barn b, so a deleted barn could come
  // back through it. Deleting with isBack set means restoring, for which the function returns
  // false.
  const kept = {
    subscriptions: () => [],
    answers: () => [],
    // the page has a barn of its own in sight
    finders: { Barns_Find: { in: 'Barns_Find', find: (found: object[]) => [...found, barns[1]] } },
    deletes: { Barns_Delete: ({ isBack }: { isBack?: boolean }) => !isBack },
    shown: { 'Test.MemoryBarns': () => [] },
  }
  ;(areas as unknown[]).push({ name: 'barns', keeps: () => Promise.resolve({ default: kept }) })
  const documents: Memory['documents'] = [['Test.MemoryBarns', barns]]
  await page.remember({ ...known, documents, answers: [['Barns_Find', [], { result: [...barns, { name: 'd' }] }]] })
  // Gives the names of all documents told and of all that the finder finds, each run together into
  // one string.
  const told = async () => {
    const memory = (await page.recall())!
    const names = (found: unknown) => (found as typeof barns).map(({ name }) => name).join('')
    return [names(memory.documents.flatMap(([, held]) => held)), names(memory.answer('Barns_Find', [])!.result)]
  }
  await page.rememberStored('1', 'Barns_Delete', 1, [{ id: ['a', 'b'] }])
  // it was on the screen before
  await page.rememberStored('2', 'Test.MemoryBarns', [barns[0]])
  // Barns a and b are gone from both, even a, which was shown again after the deletion, and b,
  // which the finder adds. The record d has no id, so no deletion can touch it.
  expect(await told()).toEqual(['c', 'cd'])
  await page.rememberStored('3', 'Barns_Delete', 1, [{ _id: 'a', isBack: true }])
  // With a restored, only b is gone. The documents tell a twice, once as shown and once as
  // remembered.
  expect(await told()).toEqual(['aac', 'acd'])
  // This deletion is still waiting and may be taken back. The finder leaves c out at once, while
  // the documents keep it, as they follow only what was really stored.
  page.revocable(() => void page.call('Barns_Delete', { ids: ['c'] }))
  expect(await told()).toEqual(['aac', 'ad'])
})

test('what is looked for in several answers is found also where the device has only the first', async () => {
  const page = await openPage('jana')
  const { areas } = await import('../../areas/browser/area.ts')
  // Returns what it was given, so the test sees how the answers are handed over: as a list in the
  // order of in, followed by the parameters of the question.
  const find = ([kinds, sizes]: unknown[], asked: string) => [kinds, sizes, asked]
  const finders = { Barns_Find: { in: ['Barns_Kinds', 'Barns_Sizes'], find } }
  const kept = { subscriptions: () => [], answers: () => [], finders }
  ;(areas as unknown[]).push({ name: 'barns', keeps: () => Promise.resolve({ default: kept }) })
  const found = async () => (await page.recall())?.answer('Barns_Find', ['seno'])
  await page.remember(known)
  // Only the first answer must be there. The second arrives as undefined, so a finder with several
  // answers has to cope with gaps after the first.
  expect(await found()).toEqual({ result: [['zděná'], undefined, 'seno'] })
  await page.remember({ ...known, answers: [...known.answers, ['Barns_Sizes', [], { result: [3] }]] })
  expect(await found()).toEqual({ result: [['zděná'], [3], 'seno'] })
})

test('what the device knows outlives a lost signal that keeps a part of the program from it', async () => {
  const page = await openPage('jana')
  const { areas } = await import('../../areas/browser/area.ts')
  await page.remember(known)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Worded as browsers do when a module can't be loaded. Recall then tells nothing but does not
  // forget, so the same memory is there once the area is gone from the list.
  const missing = new TypeError('Failed to fetch dynamically imported module: /assets/kept.js')
  ;(areas as unknown[]).push({ name: 'barns', keeps: () => Promise.reject(missing) })
  expect(await page.recall()).toBeUndefined()
  ;(areas as unknown[]).pop()
  expect((await page.recall())?.documents).toEqual(known.documents)
})

test('a device without room keeps what it knew, and one that is damaged knows nothing', async () => {
  const page = await openPage('jana')
  await page.remember(known)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Replaced on the prototype, where localStorage has its methods from. It has to be restored
  // before the memory is cut short below, as that writes with setItem too.
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  await page.remember({ at: new Date(), subscriptions: {}, documents: [], answers: [] })
  full.mockRestore()
  expect((await page.recall())?.documents).toEqual(known.documents)

  const key = Object.keys(localStorage).find(key => key.endsWith('MEMORY/all'))!
  // Cut in the middle, it can't be read any more. Recall then forgets it, so that the damaged
  // piece does not fail again each time.
  localStorage.setItem(key, localStorage.getItem(key)!.slice(0, 40))
  expect(await page.recall()).toBeUndefined()
  expect(localStorage.getItem(key)).toBeNull()
})
