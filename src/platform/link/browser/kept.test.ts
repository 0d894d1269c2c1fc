// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, watchEffect } from 'vue'
import { Line, worked } from '../../testing/browser/line.ts'
import type { MethodMessage } from '../wire.ts'

// Put in place before any page is opened, since link.ts is imported afresh each time and has to
// find this class under the global name. Line.last is then the line over which the test answers as
// the server.
vi.stubGlobal('WebSocket', Line)
// Cleared only between tests. Within one, the storage carries over from page to page, and that is
// how a later page finds what an earlier one left.
beforeEach(() => localStorage.clear())
// Some tests shift Date.now; without this the shifted clock would go on into the tests after them.
afterEach(() => vi.restoreAllMocks())

/** The program in a page of its own, with this person signed in; the one before it has ended without a word. */
async function openPage(person: string, before = () => {}) {
  // the browser tells a page that it ends; one that was killed is missed after a while
  dispatchEvent(new Event('pagehide'))
  // Runs after the earlier page has ended and ahead of the new modules. A test can write the tab
  // entry of the ended page back here, and the new page then takes that tab for one that is still
  // open.
  before()
  // Gives the imports below new instances, so the module state of kept.ts (person, refused
  // changes, forms in hand) starts empty as in a freshly loaded page. An earlier page object keeps
  // its own old modules and can still be called, over the same storage.
  vi.resetModules()
  const { collection, free, method, record, text } = await import('../../data.ts')
  const [link, calls, kept, { outcome }, { startMirror }, { useSaving }, { signOut }] = await Promise.all([
    import('./link.ts'),
    import('./calls.ts'),
    import('./kept.ts'),
    import('./outcome.ts'),
    import('../../documents/browser/mirror.ts'),
    import('../../forms/browser/saving.ts'),
    import('../../accounts/browser/session.ts'),
  ])
  const Barns = collection('Test.KeptBarns', record({ _id: text().optional(), name: text(), key: text().optional() }))
  const barn = record({ _id: text().optional(), name: text() })
  startMirror()
  calls.openRoad()
  const add = method('Test_KeptBarns_Add', { args: [barn], may: 'everyone', run: given => Barns.insert(given) })
  // `before` holds what the fields contained when somebody began to type. The server's refusal for
  // a change made meanwhile is about these values, so several tests look at how they are rewritten
  // or joined.
  const rename = method('Test_KeptBarns_Rename', {
    args: [barn.extend({ before: free<object>() })],
    may: 'everyone',
    // Inserts a new record and notes the given id in `key`: the ids that the tests rename, such as
    // 'k', belong to no record that this page has.
    run: ({ _id, name }) => Barns.insert({ name, key: _id }),
  })
  // The argument is marked secret, so holdsSecret finds it and keepChange returns false before it
  // writes anything.
  const lock = method('Test_KeptBarns_Lock', {
    args: [record({ key: text().secret() })],
    may: 'everyone',
    run: ({ key }) => Barns.insert({ name: 'zámek', key }),
  })
  // Comes after the methods are declared, because the changes left over are run here again: their
  // records show in names() before there is a connection. takeOver also sets the person, without
  // whom keepChange keeps nothing.
  calls.sendAgain(await kept.takeOver(person))
  return {
    add(name: string) {
      const work = add.call({ name })
      // A refusal rejects this promise, and with nobody listening it would count as an unhandled
      // rejection and fail the run. The promise itself is kept, since correct and cancel find the
      // call by it.
      work.catch(() => undefined)
      return {
        correct: (name: string, rest?: object) => calls.correct(work, { name }, rest),
        cancel: () => calls.cancel(work),
      }
    },
    // Calls the same method with an _id, which stands for saving a record that exists already, or
    // one that an earlier call is still to make.
    correctStored: (given: { _id: string; name: string }) => void add.call(given).catch(() => undefined),
    saveLater(name: string) {
      const saving = useSaving()
      void saving(add.call({ name }))
      saving.letWait()
    },
    /** From a small window, while the server is silent; the window may have been closed by the time of the answer. */
    saveInWindow(isOpen: boolean) {
      // The scope plays the part of the window's component: what useSaving sets up inside it ends
      // with stop(), as it would when the window closes.
      const window = effectScope()
      const saving = window.run(useSaving)!
      // Reading `failure` in an effect is what tells that the window shows the reason itself. With
      // isOpen false the expression stops before that, so nobody has read it and the refusal
      // belongs in the list.
      window.run(() => watchEffect(() => isOpen && saving.failure))
      const save = (name: string) => void saving(add.call({ name }))
      save('sýpka')
      calls.announce()
      return { save, leave: () => window.stop() }
    },
    // Both works go through one `saving`, and each is left to itself as soon as it has begun; the
    // promises are given back so that a test can see what the form is told in the end.
    saveTwoLater() {
      const saving = useSaving()
      return ['první', 'druhá'].map(name => {
        const work = saving(add.call({ name }))
        saving.letWait()
        return work
      })
    },
    rename: (given: { _id: string; name: string; before: object }) => void rename.call(given).catch(() => undefined),
    lock: () => void lock.call({ key: 'tajný' }).catch(() => undefined),
    names: () => Barns.find().map(({ name }) => name),
    outcome,
    signOut,
    ...kept,
    ...calls,
    // Gives the calls that went out on connecting. Loops that answer them often copy the array
    // first, so that whatever is sent because of an answer doesn't join the same round.
    async connect() {
      link.connect('ws://farm', async () => {})
      await Line.last.greet()
      return Line.last.calls
    },
  }
}

test('what a page had not sent when it ended goes out once, in order, for the person who made it', async () => {
  const first = await openPage('jana')
  first.add('jižní')
  first.add('severní')

  // Opening this page ends the first one. takeOver picks only changes of the person signed in, so
  // the two left behind are counted as somebody else's, but neither shown nor sent.
  const others = await openPage('petr')
  expect([others.names(), others.othersChanges(), await others.connect()]).toEqual([[], 2, []])

  const next = await openPage('jana')
  expect(next.names()).toEqual(['jižní', 'severní'])
  // Made before the connection, yet it has to go behind the two from the ended page, because a
  // change always gets a later `at` than those already stored.
  next.add('nová')
  const sent = await next.connect()
  expect(sent.map(({ params }) => (params![0] as { name: string }).name)).toEqual(['jižní', 'severní', 'nová'])
  sent.forEach(({ id }) => Line.last.tell({ msg: 'result', id, result: '' }))
  await worked()
  expect((await openPage('jana')).waitingChanges()).toEqual([])
})

test('what the server refuses later stays with all that was typed until somebody has mended it', async () => {
  ;(await openPage('jana')).add('bez střechy')
  // The first page never had a connection, so this one takes the change over, sends it and gets
  // the refusal.
  const page = await openPage('jana')
  const [call] = await page.connect()
  Line.last.tell({ msg: 'result', id: call!.id, error: { error: 400, reason: 'barns.roof', message: '' } })
  await worked()
  // A third page is opened only to read the refusal back from storage. The mending goes on in the
  // second, which still has the connection that Line.last stands for.
  const [change] = (await openPage('jana')).refusedChanges()
  expect(change).toMatchObject({ refused: 'barns.roof', params: [{ name: 'bez střechy' }] })

  // The call made inside the callback gets this change as its `mends`. When it is stored, both are
  // settled, so the list ends up empty without anybody dropping the refused one.
  await page.reopen(change!, async () => {
    page.add('se střechou')
    Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id, result: '' })
    await worked()
  })
  expect(page.refusedChanges()).toEqual([])
})

test.each([[[true, false]], [[false, true]]])(
  'of two works that waited nobody is told that all is stored when one was refused (stored: %s)',
  async answers => {
    // Both works come from an ended page, so no form waits for either. The two rows turn the order
    // of the answers round, since the last answer alone must not decide what is told.
    const first = await openPage('jana')
    first.add('jižní')
    first.add('severní')
    const page = await openPage('jana')
    for (const [i, { id }] of (await page.connect()).entries()) {
      const error = answers[i] ? undefined : { error: 400, reason: 'barns.roof', message: '' }
      Line.last.tell({ msg: 'result', id, ...(error ? { error } : { result: '' }) })
      await worked()
    }
    expect([page.outcome(), page.refusedChanges().length]).toEqual(['', 1])
    page.settleChange(page.refusedChanges()[0]!.seed)
  },
)

test('a window that says itself why it was refused keeps that out of the list, for as long as the page lives', async () => {
  const page = await openPage('jana')
  await page.connect()
  const refuse = async () => {
    const { id } = Line.last.calls.at(-1)!
    Line.last.tell({ msg: 'result', id, error: { error: 400, reason: 'barns.roof', message: '' } })
    await worked()
  }
  const names = (on: typeof page) => on.refusedChanges().map(({ params }) => params[0])
  // Nobody reads the failure of this window, as if it had been closed before the answer, so the
  // refusal is listed like any other.
  page.saveInWindow(false)
  await refuse()
  expect(names(page)).toEqual([{ name: 'sýpka' }])
  page.dropChange(page.refusedChanges()[0]!.seed)

  page.saveInWindow(true)
  await refuse()
  expect(names(page)).toEqual([])
  // the phone ends the page before anybody has looked
  const next = await openPage('jana')
  // The change still names its form, but the new page has taken over the tab and has no such form
  // in hand. isInHand is therefore false, and the list offers what the window can no longer show.
  expect(names(next)).toEqual([{ name: 'sýpka' }])
  next.dropChange(next.refusedChanges()[0]!.seed)

  await next.connect()
  // Both windows save the same text, `mended` first. So the last call belongs to `left`, and
  // refuse() answers that one.
  const [mended, left] = [next.saveInWindow(true), next.saveInWindow(true)]
  await refuse()
  left.leave()
  // The call before the last is that of `mended`, whose window stays open after this refusal.
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-2)!.id, error: { error: 400, reason: '', message: '' } })
  await worked()
  mended.save('sýpka se střechou')
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id, result: '' })
  await worked()
  // Neither refusal has outlived its window: one was left after it had shown the reason, the other
  // was saved again and stored.
  expect(names(await openPage('jana'))).toEqual([])
})

test('what was refused waits for somebody who signs out while its window is open', async () => {
  const page = await openPage('jana')
  await page.connect()
  const window = page.saveInWindow(true)
  const { id } = Line.last.calls.at(-1)!
  Line.last.tell({ msg: 'result', id, error: { error: 400, reason: 'barns.roof', message: '' } })
  await worked()
  // Not awaited, so the window closes while signing out is still going on. Otherwise leaving a
  // window that has shown its refusal drops the change; here it has to stay for the next time this
  // person signs in.
  void page.signOut()
  window.leave()
  expect((await openPage('jana')).refusedChanges()).toMatchObject([{ params: [{ name: 'sýpka' }] }])
})

test('what is mended without a signal is not offered once more, until that is taken back', async () => {
  ;(await openPage('jana')).add('bez střechy')
  const page = await openPage('jana')
  const [call] = await page.connect()
  Line.last.tell({ msg: 'result', id: call!.id, error: { error: 400, reason: 'barns.roof', message: '' } })
  await worked()
  const offered = ({ refusedChanges }: typeof page) => refusedChanges().map(({ params }) => params[0])
  // Gives back the call made in the callback, which works only because reopen runs the callback
  // before it returns.
  const mend = (on: typeof page, name: string) => {
    let work!: ReturnType<typeof page.add>
    void on.reopen(on.refusedChanges()[0]!, async () => void (work = on.add(name)))
    return work
  }

  // There is no connection here. The new change names the refused one in `mends`, and that alone
  // hides the refused one: lookAgain leaves out every seed that another stored change mends.
  const away = await openPage('jana')
  const first = mend(away, 'pod plachtou')
  expect(offered(away)).toEqual([])
  // Taking the mending change back removes it from storage, and with it the `mends` that hid the
  // first. So the original text is offered again instead of being lost.
  first.cancel()
  await worked()
  expect(offered(away)).toEqual([{ name: 'bez střechy' }])
  mend(away, 'se slámou')

  // refused as well, and mended again: nothing of the three is left
  const next = await openPage('jana')
  const [again] = await next.connect()
  // the server lets nobody have the records of both
  expect(again!.randomSeed).toMatch(new RegExp(`.+/${call!.randomSeed as string}$`))
  Line.last.tell({ msg: 'result', id: again!.id, error: { error: 400, reason: 'barns.roof', message: '' } })
  await worked()
  // When the second attempt is refused, keepRefused settles the change that it mends. Only the
  // latest text is offered, not both.
  expect(offered(next)).toEqual([{ name: 'se slámou' }])
  mend(next, 'se střechou')
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id, result: '' })
  await worked()
  expect(offered(next)).toEqual([])
  expect(offered(await openPage('jana'))).toEqual([])
})

test('what is refused of a small window is kept, however soon the signal came back after it was closed', async () => {
  const page = await openPage('jana')
  // Written while there is no connection and left at once, so no window has it in hand when the
  // refusal comes, and it goes to the list.
  page.saveLater('bez střechy')
  const [call] = await page.connect()
  Line.last.tell({ msg: 'result', id: call!.id, error: { error: 400, reason: 'barns.roof', message: '' } })
  await worked()
  expect(page.refusedChanges()).toMatchObject([{ refused: 'barns.roof', params: [{ name: 'bez střechy' }] }])
})

test('what is refused of a small window is mended there while it is open, and listed once it is left', async () => {
  const page = await openPage('jana')
  await page.connect()
  const inHand = page.keepInHand()
  const save = async (name: string, error?: string) => {
    // For the time of this call the form's key is in formsBeingSaved, so keepChange writes it into
    // the change. By that key the refusal is later found to belong to a window that is still open.
    inHand.save(() => page.add(name))
    page.announce()
    const { id } = Line.last.calls.at(-1)!
    Line.last.tell({
      msg: 'result',
      id,
      ...(error ? { error: { error, reason: error, message: '' } } : { result: '' }),
    })
    await worked()
  }
  await save('bez střechy', 'barns.roof')
  expect(page.refusedChanges()).toEqual([])
  // The second save of the same form goes through saveAnew, which drops the first refusal as soon
  // as the device has the new attempt. So closing leaves one entry, 'se slámou', and not two.
  await save('se slámou', 'barns.roof')
  inHand.close(false)
  // nobody is offered the first one, which is older
  expect(page.refusedChanges()).toMatchObject([{ params: [{ name: 'se slámou' }] }])

  // close() has given the window a new key, so this pair has nothing to do with 'se slámou'. The
  // refusal of 'bez vrat' is dropped when 's vraty' is saved, and closing after that adds nothing
  // to the list.
  await save('bez vrat', 'barns.gate')
  await save('s vraty')
  inHand.close(false)
  expect(page.refusedChanges()).toMatchObject([{ params: [{ name: 'se slámou' }] }])
})

test('what a form still has is not offered in another tab, until its own has ended', async () => {
  const page = await openPage('jana')
  await page.connect()
  page.keepInHand().save(() => page.add('bez střechy'))
  const { id } = Line.last.calls[0]!
  Line.last.tell({ msg: 'result', id, error: { error: 400, reason: 'barns.roof', message: '' } })
  await worked()
  // The entry by which the first tab shows that it is open, read while that tab still runs.
  // Written back as the next page opens, it keeps the tab among the open ones; once removed, the
  // tab counts as ended.
  const beat = Object.entries({ ...localStorage }).find(([key]) => key.startsWith('orvana.tab.'))!
  const other = await openPage('jana', () => localStorage.setItem(...beat))
  // The change has a form and belongs to another tab, and this is enough for isInHand. This tab
  // can't see whether the form is really still open there.
  expect(other.refusedChanges()).toEqual([])
  localStorage.removeItem(beat[0])
  // With the entry gone, takeOver puts the change under this tab. Its form isn't in hand here, so
  // now it is listed.
  await other.takeOver('jana')
  expect(other.refusedChanges()).toMatchObject([{ params: [{ name: 'bez střechy' }] }])
})

test('what another open tab has in hand is known here, but only that tab sends it', async () => {
  const first = await openPage('jana')
  first.add('jižní')
  const beat = Object.entries({ ...localStorage }).find(([key]) => key.startsWith('orvana.tab.'))!
  const other = await openPage('jana', () => localStorage.setItem(...beat))
  other.add('severní')
  const names = () => other.waitingChanges().map(({ params }) => (params[0] as { name: string }).name)
  expect(names()).toEqual(['jižní', 'severní'])
  expect(await other.connect()).toHaveLength(1)
  localStorage.removeItem(beat[0])
  other.sendAgain(await other.takeOver('jana'))
  // What is taken over goes behind what this tab had in hand already, so the names change places.
  // It is sent at once over the open connection, which makes two calls.
  expect([names(), Line.last.calls.length]).toEqual([['severní', 'jižní'], 2])
})

test('who has left two works to themselves is not called away from a third when the first is stored', async () => {
  const page = await openPage('jana')
  const works = page.saveTwoLater()
  await page.connect()
  // Both works are stored here, and still each promise resolves to false, because the form had let
  // go of them before the answers came.
  for (const { id } of [...Line.last.calls]) Line.last.tell({ msg: 'result', id, result: '' })
  expect(await Promise.all(works)).toEqual([false, false])
})

test('whatever else is sent while somebody mends a refused change has nothing to do with it', async () => {
  ;(await openPage('jana')).add('bez střechy')
  const page = await openPage('jana')
  const [call] = await page.connect()
  Line.last.tell({ msg: 'result', id: call!.id, error: { error: 400, reason: 'barns.roof', message: '' } })
  await worked()
  const [roof] = page.refusedChanges()
  let close!: () => void
  // The promise stays open until close(), so everything in between happens while the change is
  // being mended.
  const mending = page.reopen(roof!, () => new Promise<void>(closed => (close = closed)))

  // another tab has ended, and this one sends what it had left
  page.sendAgain([{ ...roof!, seed: 'cizi', params: [{ name: 'jiná' }], refused: undefined } as never])
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id, result: '' })
  await worked()
  // The stored call came from another tab's leftovers and not from the mending, so its success
  // must not settle the refused change.
  expect(page.refusedChanges()).toContainEqual(roof)

  // Trying another change again in the middle of the mending must not take the link away: the add
  // after it still carries the seed of `roof` at the end of its own.
  page.tryAgain({ ...roof!, seed: 'druha' })
  page.add('se střechou')
  expect(Line.last.calls.at(-1)!.randomSeed).toMatch(new RegExp(`/${roof!.seed}$`))
  close()
  await mending
})

test.each([
  ['a field', { name: 'stará' }, { name: 'cizí' }, { name: 'cizí' }],
  [
    'a part of a field',
    { roof: { of: 'došky', since: 1 } },
    { 'roof.of': 'plech' },
    { roof: { of: 'plech', since: 1 } },
  ],
])('what others wrote in %s meanwhile is asked about once', async (_, stood, now, stands) => {
  const first = await openPage('jana')
  first.rename({ _id: 'k', name: 'moje', before: stood })
  const page = await openPage('jana')
  const [call] = await page.connect()
  const reason = 'common.changedMeanwhile'
  const error = { error: reason, reason, message: '', details: { fields: Object.keys(now), now, what: 'Název' } }
  Line.last.tell({ msg: 'result', id: call!.id, error })
  await worked()
  const [change] = page.refusedChanges()
  expect([change!.others, change!.contested]).toEqual([now, 'Název'])
  // What others wrote is now known, so it goes into `before` and the same question doesn't come
  // again. A dotted name changes only its part: 'roof.of' with 'plech' turns { of: 'došky', since:
  // 1 } into { of: 'plech', since: 1 }.
  page.tryAgain(change!)
  expect(Line.last.calls.at(-1)!.params).toEqual([{ _id: 'k', name: 'moje', before: stands }])
})

test('a newer program without the method keeps what was written for it, however often somebody tries', async () => {
  ;(await openPage('jana')).add('kůlna')
  const key = Object.keys(localStorage).find(key => key.startsWith('orvana.change.'))!
  // Renames the method in the stored text, so that the next page finds a change for which it has
  // no method declared.
  localStorage.setItem(key, localStorage.getItem(key)!.replace('Test_KeptBarns_Add', 'Test_Former_Add'))
  const page = await openPage('jana')
  await page.connect()
  // The first round answers the call that went out on connecting, the second the one from
  // tryAgain. As each round ends with tryAgain, three calls have been sent, and calls[2] below is
  // the one that is stored at last.
  for (const _ of ['by itself', 'by hand']) {
    const { id } = Line.last.calls.at(-1)!
    Line.last.tell({ msg: 'result', id, error: { error: 404, reason: 'common.unknownMethod', message: '' } })
    await worked()
    expect(page.refusedChanges()).toMatchObject([{ method: 'Test_Former_Add', params: [{ name: 'kůlna' }] }])
    page.tryAgain(page.refusedChanges()[0]!)
  }
  Line.last.tell({ msg: 'result', id: Line.last.calls[2]!.id, result: '' })
  await worked()
  expect(page.refusedChanges()).toEqual([])
})

test('what is corrected before it is sent goes with it; after that it waits for somebody to look at it', async () => {
  const first = await openPage('jana')
  // Not yet sent, so the waiting call itself takes the new text, and correct says so with true.
  // After it has set out the answer is false, and the correction is kept beside the call.
  expect(first.add('stará').correct('nová')).toBe(true)
  expect(first.names()).toEqual(['nová'])
  await first.connect()
  // it is on its way, and the page ends ahead of the answer
  const late = first.add('bez vrat')
  expect(late.correct('s vraty', { name: 's vraty', before: { name: 'bez vrat' } })).toBe(false)
  const same = first.add('beze změny')
  // Corrected and then put back to what was sent. Nothing differs in the end, so this one must not
  // show up among the changes to be looked at.
  same.correct('přepsaná', { name: 'přepsaná' })
  same.correct('beze změny')

  const page = await openPage('jana')
  const sent = await page.connect()
  // All three are sent with what they first set out with. A call that the server may already have
  // keeps its params; the correction isn't slipped into it.
  expect(sent.map(({ params }) => params)).toEqual([
    [{ name: 'nová' }],
    [{ name: 'bez vrat' }],
    [{ name: 'beze změny' }],
  ])
  sent.forEach(({ id }, i) => Line.last.tell({ msg: 'result', id, result: { _id: `${i}` } }))
  await worked()
  // The change itself is stored by now. What is left is its `rest`, joined with the _id from the
  // result, here '1' for the second call.
  expect(page.refusedChanges()).toMatchObject([
    { refused: 'shell.connection.corrected', params: [{ _id: '1', name: 's vraty', before: { name: 'bez vrat' } }] },
  ])
})

test('what was corrected ahead of a lost answer undoes nothing that was written in the record since', async () => {
  const first = await openPage('jana')
  await first.connect()
  first.add('6 t').correct('5 t', { name: '5 t', before: { name: '6 t' } })
  first.add('bez vrat').correct('s vraty', { name: 's vraty', roof: 'taška' })

  const page = await openPage('jana')
  // Later saves of the same two records. The first writes the only field that was corrected there;
  // the second writes `name` but not `roof`.
  page.correctStored({ _id: '0', name: '3 t' })
  page.correctStored({ _id: '1', name: 'se dvěma vraty' })
  const sent = await page.connect()
  for (const [i, { id }] of sent.entries()) {
    // The calls go by turns to the two records: 0 and 2 give '0', 1 and 3 give '1'.
    Line.last.tell({ msg: 'result', id, result: { _id: `${i % 2}` } })
    await worked()
  }
  // Record '0' has nothing left to offer, as '3 t' came after '5 t'. Of record '1' only `roof`
  // remains, since offering the older name would undo 'se dvěma vraty'.
  expect(page.refusedChanges().map(({ params }) => params)).toEqual([[{ _id: '1', roof: 'taška' }]])
})

test('whoever corrects a work that waits has one work waiting', async () => {
  const page = await openPage('jana')
  // Imported after openPage, so that this is the instance which the page's own modules use. One
  // from before the reset would register the area where the page never looks.
  const { addAreas } = await import('../../areas/browser/area.ts')
  const form = () => Promise.resolve({ default: () => Promise.resolve() })
  addAreas([{ name: 'barns', changes: { Test_KeptBarns_Add: { label: '', open: form } } }])
  page.add('jižní')
  page.add('severní')
  const [, north] = page.waitingChanges()
  page.correctStored({ _id: north!.written![0]!, name: 'východní' })
  page.correctStored({ _id: 'stará', name: 'západní' })
  page.correctStored({ _id: 'stará', name: 'nejzápadnější' })
  // Five changes but three works: 'jižní', then 'severní' with its correction 'východní', then the
  // two saves of 'stará'.
  expect([page.waitingChanges().length, page.waitingFor('jana')]).toEqual([5, 3])
})

test.each([
  ['the same', { name: 'druhá' }, { name: 'první' }, { name: 'druhá' }],
  [
    'something else too',
    { name: 'druhá', roof: 'plech' },
    { name: 'první', roof: 'taška' },
    { name: 'druhá', roof: 'plech' },
  ],
])('whoever corrects %s before a work is sent is asked once what holds, with what he typed last', async (...row) => {
  const [, typed, before, last] = row
  const first = await openPage('jana')
  first.rename({ _id: 'k', name: 'první', key: 'moje', before: { name: 'stará', key: 'stará' } } as never)
  first.rename({ _id: 'k', ...typed, before })
  first.rename({ _id: 'jiná', name: 'první', before: { name: 'stará' } })
  const page = await openPage('jana')
  const { addAreas } = await import('../../areas/browser/area.ts')
  const form = () => Promise.resolve({ default: () => Promise.resolve() })
  addAreas([{ name: 'barns', changes: { Test_KeptBarns_Rename: { label: '', open: form } } }])
  const reason = 'common.changedMeanwhile'
  for (const { id } of [...(await page.connect())]) {
    const details = { fields: ['name'], now: { name: 'cizí' } }
    Line.last.tell({ msg: 'result', id, error: { error: reason, reason, message: '', details } })
    await worked()
  }
  // Joined, the earlier save gives the older state of `name` and `key`, for the later one had
  // already seen 'první'. Fields that only the later one touched, such as `roof`, keep the
  // `before` from there.
  const stood = { ...before, name: 'stará', key: 'stará' }
  expect(page.refusedChanges()).toMatchObject([
    { params: [{ _id: 'k', key: 'moje', ...last, before: stood }], others: { name: 'cizí' } },
    { params: [{ _id: 'jiná' }] },
  ])
})

test.each([
  ['a part, not knowing of the other', { wide: 2 }, { wide: 1 }, { high: 3, wide: 2 }, { high: 2, wide: 1 }],
  ['the whole field, over the other', { wide: 2 }, { high: 3 }, { wide: 2 }, { high: 2 }],
])('of two refused saves the last one holds for %s', async (_, typed, seen, wanted, stood) => {
  await openPage('jana')
  const { addAreas } = await import('../../areas/browser/area.ts')
  const form = () => Promise.resolve({ default: () => Promise.resolve() })
  addAreas([{ name: 'barns', changes: { gate: { label: '', open: form } } }])
  const { joined } = await import('./works.ts')
  const saved = (gate: object, before: object) => ({
    method: 'gate',
    params: [{ _id: 'k', gate, before: { gate: before } }],
  })
  // In the first row the later save saw only its own part, so both parts are merged. In the second
  // it had seen { high: 3 }, just what the earlier one wrote, and so replaced the whole field: {
  // wide: 2 } holds, against the { high: 2 } from before both.
  const one = joined(saved({ high: 3 }, { high: 2 }), saved(typed, seen))
  expect(one?.params).toEqual([{ _id: 'k', gate: wanted, before: { gate: stood } }])
})

test.each([
  ['in the same page', 0],
  ['in a page that has ended', 1],
  ['in another tab', 2],
])('what was typed over a save %s that is refused is asked about with it, and not stored alone', async (_, way) => {
  const rename = 'Test_KeptBarns_Rename'
  const open = async (before?: () => void) => {
    const page = await openPage('jana', before)
    const { addAreas } = await import('../../areas/browser/area.ts')
    const form = () => Promise.resolve({ default: () => Promise.resolve() })
    addAreas([{ name: 'barns', changes: { [rename]: { label: '', open: form } } }])
    return page
  }
  const beats = () => Object.entries({ ...localStorage }).filter(([key]) => key.startsWith('orvana.tab.'))
  const first = await open()
  first.rename({ _id: 'k', name: 'první', before: { name: 'stará' } })
  const [beat] = beats()
  // Way 0 stays in the first page. Both others open a new one, and only for way 2 is the entry of
  // the first tab put back, so that its save may not be taken over yet.
  const page = way ? await open(() => way === 2 && localStorage.setItem(...beat!)) : first
  // Goes on with the same record as the first save, so it has to wait for the answer to that. The
  // rename of 'jiná' has nothing below it and goes out at once.
  page.rename({ _id: 'k', key: 'druhá', before: { key: 'stará' } } as never)
  page.rename({ _id: 'jiná', name: 'hned', before: { name: 'stará' } })
  page.announce()
  const sent = () => Line.last.calls.map(({ params }) => params![0] as object)
  await page.connect()
  const other = { _id: 'jiná' }
  expect(sent()).toMatchObject(way === 2 ? [other] : [{ name: 'první' }, other])

  if (way === 2) {
    // Now the other tab has ended, and this page sends its save. In the two other cases that save
    // has already been sent once, and cutting the line leaves its answer unknown, so it is sent
    // again.
    localStorage.removeItem(beat![0])
    page.sendAgain(await page.takeOver('jana'))
  } else {
    // nobody knows yet what has become of the first
    await Line.last.cut()
    await page.connect()
  }
  const { id } = Line.last.calls.find(({ params }) => (params![0] as { name?: string }).name === 'první')!
  const reason = 'common.changedMeanwhile'
  const details = { fields: ['name'], now: { name: 'cizí' } }
  Line.last.tell({ msg: 'result', id, error: { error: reason, reason, message: '', details } })
  await worked()
  const before = { name: 'stará', key: 'stará' }
  expect(page.refusedChanges()).toMatchObject([
    { params: [{ _id: 'k', name: 'první', key: 'druhá', before }], others: { name: 'cizí' } },
  ])
  // The second save never went out alone. These two are the first save and the one of 'jiná'; on a
  // new connection they are counted afresh.
  expect(sent()).toHaveLength(2)
})

test('what is done with several records waits for the saves of each', async () => {
  const page = await openPage('jana')
  const { addAreas } = await import('../../areas/browser/area.ts')
  const form = () => Promise.resolve({ default: () => Promise.resolve() })
  addAreas([{ name: 'barns', changes: { Test_KeptBarns_Rename: { label: '', open: form } } }])
  const { savesBelow } = await import('./works.ts')
  const save = (_id: string, name: string) => ({ method: 'Test_KeptBarns_Rename', params: [{ _id, name }] })
  const waiting = [save('k', '1'), save('j', '1'), save('k', '2'), save('i', '1')]
  const bulk = { method: 'archive', params: [{ id: ['k', 'j'] }] }
  // Only the last save of each record that the bulk names: '2' for k, which itself came after '1',
  // and '1' for j. The save of i isn't touched by it.
  expect(savesBelow(bulk, waiting)).toEqual([save('k', '2'), save('j', '1')])
  // a part of a plan is done, which was corrected without a signal, and then the rest
  const part = { ...save('k', '3'), written: ['k', 'rest'], after: ['2'] }
  // The params name only 'k', but `written` has 'rest' too, so the match has to go by the records
  // that a change makes as well as by the one it names.
  expect(savesBelow(save('rest', '1'), [...waiting, part])).toEqual([part])
  expect(page.waitingChanges()).toEqual([])
})

test('what was typed over a save goes out once that is stored, and what is done with the record after it', async () => {
  const page = await openPage('jana')
  const { addAreas } = await import('../../areas/browser/area.ts')
  const form = () => Promise.resolve({ default: () => Promise.resolve() })
  addAreas([{ name: 'barns', changes: { Test_KeptBarns_Rename: { label: '', open: form } } }])
  for (const name of ['první', 'druhá']) page.rename({ _id: 'k', name, before: { name: 'stará' } })
  // Another method on the same record. Only Rename is registered as a save here, yet this waits
  // for both renames all the same.
  page.correctStored({ _id: 'k', name: 'pak' })
  await page.connect()
  const names = () => Line.last.calls.map(({ params }) => (params![0] as { name: string }).name)
  // Each round answers the last call, and only then may the next one go: one call, then two, then
  // three.
  for (const expected of [['první'], ['první', 'druhá'], ['první', 'druhá', 'pak']]) {
    expect(names()).toEqual(expected)
    Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id, result: '' })
    await worked()
  }
  expect([page.waitingChanges(), page.refusedChanges()]).toEqual([[], []])
})

test('what goes on with a refused work is offered after that, and nobody is told that its record is gone', async () => {
  const first = await openPage('jana')
  first.add('jižní')
  // The first entry of `written` is the id that the page gave the new record when it tried the
  // insert. So this goes on with a record that the server has never had.
  first.correctStored({ _id: first.waitingChanges()[0]!.written![0]!, name: 'severní' })
  const page = await openPage('jana')
  const { addAreas } = await import('../../areas/browser/area.ts')
  const form = () => Promise.resolve({ default: () => Promise.resolve() })
  addAreas([{ name: 'barns', changes: { Test_KeptBarns_Add: { label: '', open: form } } }])
  for (const { id } of [...(await page.connect())]) {
    Line.last.tell({ msg: 'result', id, error: { error: 400, reason: 'barns.gone', message: '' } })
    await worked()
  }
  const [barn, ...others] = page.refusedChanges()
  // Both were refused, but the second goes on with the first, so followsRefused holds it back
  // until that is settled. It then shows a reason of its own, not that its record is gone, which
  // would only be true because the first was refused.
  expect([barn!.refused, others]).toEqual(['barns.gone', []])
  page.settleChange(barn!.seed)
  expect(page.refusedChanges()).toMatchObject([{ refused: 'shell.connection.followed', params: [{ name: 'severní' }] }])
})

test('the server looks for an earlier answer only where there may be one: it forgets them, and clocks are wrong', async () => {
  ;(await openPage('jana')).add('nikdy neodeslaná')
  const page = await openPage('jana')
  const again = async (page: { connect(): Promise<MethodMessage[]> }) => (await page.connect()).map(call => call.again)
  // The first page had no connection, so the change was stored without isOut, and the server
  // needn't look for an earlier answer.
  expect(await again(page)).toEqual([undefined])
  page.add('hned odeslaná')
  // By now both have set out from the page that ended, without an answer, so either may have been
  // carried out already.
  expect(await again(await openPage('jana'))).toEqual([true, true])
})

test('of what comes after more than a month, or out of an old backup, nobody knows whether it was sent', async () => {
  ;(await openPage('jana')).add('ze zásuvky')
  // Forty days on. The change never set out, and still it is sent with `again`, because after so
  // long the note that it hadn't is no longer relied on.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 40 * 86_400_000)
  const page = await openPage('jana')
  expect((await page.connect()).map(call => call.again)).toEqual([true])
})

test('what was made last goes last, though the clock was set back between', async () => {
  ;(await openPage('jana')).add('první')
  // keepChange takes the greater of the clock and one more than the last stored `at`. If 'první'
  // was at 1000 and the clock now says less, 'druhá' gets 1001 and still sorts behind it.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 86_400_000)
  ;(await openPage('jana')).add('druhá')
  expect((await openPage('jana')).names()).toEqual(['první', 'druhá'])
})

test.each([
  ['stood by then', undefined, /^sklep \(.*shell.connection.stored$/],
  ['had not arrived', 'link.cancelled', /^$/],
])('who has taken back what %s learns it from the next page, if his phone ended the first', async (_, error, told) => {
  const first = await openPage('jana')
  await first.connect()
  // Sent at once over the open line and taken back straight after, so the server may have it. The
  // change stays on the device marked isTakenBack, and doesn't count as waiting.
  first.add('sklep').cancel()
  await worked()
  expect(first.waitingFor('jana')).toBe(0)

  const page = await openPage('jana')
  // The new page neither shows the change nor sends it again; it only asks the server to cancel
  // it.
  expect([page.names(), await page.connect()]).toEqual([[], []])
  const asked = await vi.waitUntil(() => Line.last.cancels[0])
  // Without an error the answer means that the change had been stored by then, and the person is
  // told so. With 'link.cancelled' it never took effect, and nothing needs to be said.
  Line.last.tell({ msg: 'result', id: asked.id, ...(error && { error: { error, reason: '', message: '' } }) })
  await worked()
  expect(page.outcome()).toMatch(told)
  expect(await (await openPage('jana')).takeOver('jana')).toEqual([])
  // Once that is answered the device keeps nothing of it, not even the text, so a further page has
  // nothing to ask.
  expect(JSON.stringify({ ...localStorage })).not.toContain('sklep')
})

test('no password is written to the device', async () => {
  ;(await openPage('jana')).lock()
  expect(JSON.stringify({ ...localStorage })).not.toContain('tajný')
})
