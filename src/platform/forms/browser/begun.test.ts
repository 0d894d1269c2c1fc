// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { startDisk } from '../../testing/browser/disk.ts'
import { Line, worked } from '../../testing/browser/line.ts'

vi.stubGlobal('WebSocket', Line)
vi.mock('../../accounts/browser/session.ts', () => ({ userId: () => 'jana', signingOut: () => false }))
vi.mock('../../areas/browser/router.ts', () => ({ currentRoute: () => ({ path: '/sklepy' }) }))
// Only timers are faked, so promises still settle by themselves, while anything that waits on a
// timeout stands still until a test moves the clock.
vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'] })
const disk = startDisk()
beforeEach(() => disk.restart())

/** The program in a new page with its one form open; the page before it was killed. */
async function openPage(showsForm = true) {
  // The modules imported below start with fresh state, as after a reload; what passes from one
  // page to the next has to go through the browser's storage.
  vi.resetModules()
  const { collection, method, record, text } = await import('../../data.ts')
  const [link, calls, kept, { startMirror }, { useBegun }] = await Promise.all([
    import('../../link/browser/link.ts'),
    import('../../link/browser/calls.ts'),
    import('../../link/browser/kept.ts'),
    import('../../documents/browser/mirror.ts'),
    import('./begun.ts'),
  ])
  const barn = record({ _id: text().optional(), name: text() })
  const Barns = collection('Test.BegunBarns', barn)
  startMirror()
  calls.openRoad()
  const add = method('Test_Begun_Add', { args: [barn], may: 'everyone', run: given => Barns.insert(given) })
  const left = await kept.takeOver('jana')
  calls.sendAgain(left)
  const [name, isSaving, isOpen] = [ref(''), ref(false), ref(showsForm)]
  /** What is typed stands in a store, which the device doesn't keep. */
  let isElsewhere = false
  const form = effectScope()
  const isKept = form.run(() =>
    useBegun({
      name: () => (isOpen.value ? 'sklep' : undefined),
      // An empty field counts as nothing typed, and so does text that stands elsewhere; both give
      // undefined.
      typed: () => (isElsewhere ? undefined : name.value || undefined),
      isSaving: () => isSaving.value,
      goOn: typed => (name.value = typed),
    }),
  )!
  await vi.advanceTimersByTimeAsync(1000)
  return {
    name,
    isKept,
    left,
    ...kept,
    ...calls,
    // Stops the scope the form lives in, as when its component is gone. shut() leaves the scope
    // running and only takes the form's name away.
    close: () => form.stop(),
    typeElsewhere: () => void (isElsewhere = true),
    shut: () => void (isOpen.value = false),
    async open() {
      isOpen.value = true
      await vi.advanceTimersByTimeAsync(1000)
    },
    // Readies the form for another record while the call of the first is still unanswered, which
    // save() would do only after the answer.
    leaveToItself() {
      isSaving.value = false
      name.value = ''
    },
    /** What was typed, wherever it is. */
    texts: () => [
      ...[...left, ...kept.refusedChanges()].map(({ params }) => (params[0] as { name: string }).name),
      ...(name.value ? [name.value] : []),
    ],
    // Settles only once the call is answered, so tests start it with void and then answer. A
    // refusal is swallowed and leaves the name in the field; success empties it.
    async save() {
      // Set before the call is made, with a pause between, so that the form is already known to be
      // saving when the call goes out.
      isSaving.value = true
      await worked()
      const work = add.call({ name: name.value })
      return work
        .then(
          () => (name.value = ''),
          () => {},
        )
        .finally(() => (isSaving.value = false))
    },
    async connect() {
      link.connect('ws://farm', async () => {})
      await Line.last.greet()
    },
    // Answers the latest call on the line. Without an error the result means success; a number
    // such as 404 is sent as it is, with '404' as its reason.
    async answer(error?: string | number) {
      const { id } = Line.last.calls.at(-1)!
      Line.last.tell({ msg: 'result', id, ...(error && { error: { error, reason: String(error), message: '' } }) })
      await worked()
      await vi.advanceTimersByTimeAsync(5000)
    },
  }
}

type Page = Awaited<ReturnType<typeof openPage>>

/** Kills the phone at every moment since the last call, with all that the browser may have put on its disk by then. */
async function killAnywhere(since: readonly [string, string][]): Promise<Set<string>> {
  // Taken out of the list at once, because the pages opened below may add moments of their own.
  const moments = disk.moments.splice(0)
  const found = new Set<string>()
  // One longer than the moments: pages[i + 1] belongs to moment i, pages[i] to the one before it,
  // and pages[0] is the state before the first. Each database is thus tried with a page storage
  // that is current, one step behind or wholly old. For the first moment two of these are the same
  // array, which the Set drops, so four moments give at most 2 + 3 × 3 = 11 pages.
  const pages = [since, ...moments.map(({ page }) => page)]
  for (const [i, { database }] of moments.entries())
    for (const page of new Set([pages[0]!, pages[i]!, pages[i + 1]!])) {
      // it is told which pages are open
      disk.restart({ page: page.filter(([key]) => !key.startsWith('orvana.tab.')), database })
      // A text that survived twice shows up as 'Kolna + Kolna' and one that was lost as an empty
      // string, so neither can hide in the set.
      found.add((await openPage()).texts().join(' + '))
    }
  return found
}
const stored = () => Object.entries({ ...localStorage }) as [string, string][]

// The second column holds the arguments for answer(): undefined never connects, an empty list is
// success. Only a stored form may leave nothing, and before its answer is noted 'Kolna' may still
// come back, hence two outcomes.
test.each([
  ['waits for a signal', undefined, ['Kolna']],
  ['was stored', [], ['Kolna', '']],
  ['was refused', ['taken'], ['Kolna']],
])('a form that was saved and %s is there once, at whatever moment the phone is killed', async (_, answer, left) => {
  const page = await openPage()
  if (answer) await page.connect()
  page.name.value = 'Kolna'
  await vi.advanceTimersByTimeAsync(1000)
  // What was typed has had its second to be kept; from here on only the moments of saving count.
  disk.moments.length = 0
  const before = stored()
  void page.save()
  await worked()
  if (answer) await page.answer(...answer)
  await vi.advanceTimersByTimeAsync(5000)
  // Without moments the loop over them would check nothing.
  expect(disk.moments.length).toBeGreaterThan(3)
  expect([...(await killAnywhere(before))].sort()).toEqual(left.sort())
})

test('what is refused after its form was left waits for somebody to mend it', async () => {
  const page = await openPage()
  await page.connect()
  page.name.value = 'Kolna'
  void page.save()
  await worked()
  // The form goes before the answer comes, so the refusal has no open form to return to and must
  // be listed.
  page.close()
  await page.answer('taken')
  expect(page.refusedChanges()).toMatchObject([{ refused: 'taken', params: [{ name: 'Kolna' }] }])
  expect((await openPage()).texts()).toEqual(['Kolna'])
})

test('a form that stays open for the next record leaves both on the device, though the first still waits', async () => {
  const page = await openPage()
  page.name.value = 'Kolna'
  void page.save()
  await worked()
  page.leaveToItself()
  await vi.advanceTimersByTimeAsync(1000)
  page.name.value = 'Sklep'
  await vi.advanceTimersByTimeAsync(1000)
  const { database } = disk.moments.at(-1)!
  // No pagehide comes first: the next page has only what was already written while this one ran.
  disk.restart({ page: stored().filter(([key]) => !key.startsWith('orvana.tab.')), database })
  expect((await openPage()).texts()).toEqual(['Kolna', 'Sklep'])
})

test('what is refused while its form is open is mended there, and nowhere else', async () => {
  const page = await openPage()
  await page.connect()
  page.name.value = 'Kolna'
  void page.save()
  await worked()
  await page.answer('taken')
  expect([page.refusedChanges(), page.name.value]).toEqual([[], 'Kolna'])
  void page.save()
  await worked()
  await page.answer()
  expect((await openPage()).texts()).toEqual([])
})

test.each([
  ['is killed with its page', () => dispatchEvent(new Event('pagehide')), ['Kolna']],
  ['is closed by whoever has read why', (page: Page) => page.shut(), []],
  ['is stored in the end', (page: Page) => page.save().then(() => undefined), []],
])('what is refused of a form that the device has nothing of waits in it alone; it %s', async (_, end, left) => {
  const page = await openPage()
  page.typeElsewhere()
  await page.connect()
  page.name.value = 'Kolna'
  // The second refusal must stay out of the list just as the first did.
  for (const _ of ['first', 'second']) {
    void page.save()
    await worked()
    await page.answer('taken')
    expect(page.refusedChanges()).toEqual([])
  }
  // Not awaited, since a save among these endings settles only with the answer below.
  void end(page)
  await worked()
  await page.answer()
  dispatchEvent(new Event('pagehide'))
  expect((await openPage()).texts()).toEqual(left)
})

test.each([
  [
    'found again and stored',
    async (page: Page) => (await page.open(), void page.save(), await worked(), page.answer()),
  ],
  ['found again and closed', async (page: Page) => (await page.open(), page.shut())],
  ['given up in the list', (page: Page) => page.settleChange(page.refusedChanges()[0]!.seed)],
])('what was written for a thing that is gone is listed, for its form may be too, until it is %s', async (_, end) => {
  const page = await openPage()
  await page.connect()
  page.name.value = 'Kolna'
  void page.save()
  await worked()
  await page.answer(404)
  expect([page.refusedChanges(), page.name.value]).toEqual([[], 'Kolna'])
  dispatchEvent(new Event('pagehide'))

  // With its form closed nothing takes the text back, so it has to appear in the list.
  const next = await openPage(false)
  expect(next.refusedChanges()).toMatchObject([{ refused: '404', params: [{ name: 'Kolna' }] }])
  await next.connect()
  await end(next)
  await worked()
  dispatchEvent(new Event('pagehide'))
  expect((await openPage()).texts()).toEqual([])
})

test.each([
  ['was still open', () => {}, '/sklepy/novy', [true, false]],
  ['had been left', (page: Page) => page.close(), '/sklepy/novy', [false, false]],
  ['was still open, but not there', () => {}, '/sklepy', [false, false]],
])('a page that begins where a form %s knows whether it waits, saved, for a signal', async (_, leave, place, told) => {
  history.replaceState(null, '', '/sklepy/novy')
  const page = await openPage()
  page.name.value = 'Kolna'
  void page.save()
  await worked()
  leave(page)
  dispatchEvent(new Event('pagehide'))
  history.replaceState(null, '', place)
  const next = await openPage()
  // Put back before the question is asked: the last case still expects false, so what counts is
  // where the page began, not where it is now.
  history.replaceState(null, '', '/sklepy/novy')
  // Asked twice because the first answer uses it up: a form that waits is told so once, then no
  // more.
  expect([next.wasSavedHere(), next.wasSavedHere()]).toEqual(told)
})
