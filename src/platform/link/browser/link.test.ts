// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { collection, Failure, method, record, text } from '../../data.ts'
import { startMirror } from '../../documents/browser/mirror.ts'
import { Line, worked } from '../../testing/browser/line.ts'
import { encode, type ToBrowser } from '../wire.ts'

/**
 * The calls below share this collection with the server. `add` and `found` also insert on the page
 * at once, so a test sees the barn before an answer comes. `Seen` is declared local.
 */
const Barns = collection('Test.LinkBarns', record({ _id: text().optional(), name: text() }))
const Seen = collection('Test.LinkSeen', record({ _id: text().optional(), name: text() }), { local: true })
const add = method('Test_LinkBarns_Add', { args: [text()], may: 'everyone', run: name => Barns.insert({ name }) })
const found = method('Test_LinkBarns_Found', {
  args: [record({ name: text() })],
  may: 'everyone',
  run: barn => Barns.insert(barn),
})
/**
 * It has no `run` for the page, so its answer must come from the server, or from the device where
 * one stands in for a silent line.
 */
const count = method('Test_LinkBarns_Count', { args: [text()], may: 'everyone', on: 'server' })
/**
 * On the page this throws as long as no barn has the id `barn`, though the server may find one.
 * The last test relies on that.
 */
const rename = method('Test_LinkBarns_Rename', {
  args: [text()],
  may: 'everyone',
  run(name) {
    if (!Barns.findOne('barn')) throw new Failure('gone')
    Barns.update('barn', { $set: { name } })
  },
})

/**
 * Only the types are named here. The modules themselves are loaded in `beforeEach`, after
 * `WebSocket` and the clock have been replaced, because static imports would run before both.
 */
let link: typeof import('./link.ts')
let calls: typeof import('./calls.ts')
let pulse: typeof import('./pulse.ts')
vi.stubGlobal('WebSocket', Line)
// `performance` is left out of the list and goes on in real time, which the busy loop of a later
// test needs.
vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval', 'Date'] })
// One link serves every test, since the modules keep their state once loaded. The first run loads
// and connects them; later runs only bring the link up again. A call or subscription that a test
// leaves open can therefore reach into the next one.
beforeEach(async () => {
  if (!link) {
    ;[link, calls, pulse] = await Promise.all([import('./link.ts'), import('./calls.ts'), import('./pulse.ts')])
    startMirror()
    calls.openRoad()
    link.connect('ws://farm', async () => {})
  } else {
    link.reconnect()
    // A minute is longer than the 45 seconds of silence that end a link, so no test begins in the
    // middle of such a wait.
    vi.advanceTimersByTime(60_000)
  }
  if (!link.connected()) await Line.last.greet()
})

// Of four calls, `a` is answered before the cut, `b` is taken back after it, `c` was sent without
// an answer and `d` is made while there is no link. The new line must carry `c` and `d` as calls,
// and `b` merely as a cancellation.
test('what was under way when the link was lost is sent again under its lasting name, and what was taken back is not', async () => {
  const results = ['a', 'b', 'c'].map(name => add.call(name))
  const [first, second] = results
  Line.last.tell({ msg: 'result', id: Line.last.calls[0]!.id, result: 'a' })
  const before = Line.last.calls
  await Line.last.cut()
  expect(await first).toBe('a')
  // The answered `a` no longer shows its barn on the page, while `b` and `c` still wait and keep
  // theirs.
  expect(Barns.find().count()).toBe(2)
  const waiting = add.call('d')
  calls.cancel(second!)
  await expect(second).rejects.toMatchObject({ error: 'link.cancelled' })
  expect(Barns.find().map(({ name }) => name)).toEqual(['c', 'd'])

  link.reconnect()
  await Line.last.greet()
  const now = Line.last.calls
  // `again` marks what had gone out on an earlier line. `c` had, `d` had not, so the server can
  // tell a repetition from a first attempt.
  expect(now.map(({ params, again }) => [params, again])).toEqual([
    [['c'], true],
    [['d'], undefined],
  ])
  // the server may have it all the same
  expect(Line.last.cancels).toMatchObject([{ randomSeed: before[1]!.randomSeed }])
  // The seed is what stays the same between two sendings, so `c` must keep it. The cancellation of
  // `b` names its call by the seed too.
  expect(now[0]!.randomSeed).toBe(before[2]!.randomSeed)
  for (const { id } of now) Line.last.tell({ msg: 'result', id, result: 'done' })
  // An answer to the cancellation with `link.cancelled` means that the call had not begun, so
  // nothing further has to be told.
  const notBegun = { error: 'link.cancelled', reason: '', message: '' }
  Line.last.tell({ msg: 'result', id: Line.last.cancels[0]!.id, error: notBegun })
  expect(await Promise.all([results[2], waiting])).toEqual(['done', 'done'])
  // With each answer in, neither a waiting change nor a barn shown ahead of the server may be left
  // over.
  expect([calls.waitingChanges().length, Barns.find().count()]).toEqual([0, 0])
})

// The caller is rejected with `link.cancelled` at once in each case; what the server then says to
// the cancellation decides the words. No error means it was carried out after all,
// `link.cancelled` that it had not begun, and `link.lost` that nobody knows.
test.each([
  ['had been carried out', undefined, '0:00: shell.connection.stored'],
  ['had not begun', 'link.cancelled', ''],
  ['ended with the server', 'link.lost', 'common.connectionLost'],
])('whoever takes back a call that %s learns whether it stands', async (_, error, told) => {
  const { forgetOutcome, outcome } = await import('./outcome.ts')
  vi.setSystemTime(new Date('2026-05-04T00:00:30+02:00'))
  const work = add.call('late')
  calls.cancel(work)
  await expect(work).rejects.toMatchObject({ error: 'link.cancelled' })
  expect(Barns.find().count()).toBe(0)
  const { id } = Line.last.cancels.at(-1)!
  // Where `error` is undefined the spread adds nothing, and the message is a plain result.
  Line.last.tell({ msg: 'result', id, ...(error && { error: { error, reason: '', message: '' } }) })
  await worked()
  expect(outcome()).toBe(told)
  // The outcome lives in its module and would otherwise still stand when the next test begins.
  forgetOutcome()
})

test('what was cancelled too late is named, until something else is cancelled', async () => {
  const { outcome } = await import('./outcome.ts')
  vi.setSystemTime(new Date('2026-05-04T14:05:30+02:00'))
  const works = ['Za humny', 'U lesa'].map(name => found.call({ name }).catch(() => {}))
  // This takes back whatever waits, without the promises of the calls. It counts on earlier tests
  // having settled theirs.
  calls.waitingChanges().forEach(calls.cancelChange)
  await Promise.all(works)
  for (const { id } of Line.last.cancels.slice(-2)) Line.last.tell({ msg: 'result', id })
  await worked()
  // `found` is given a record with a name, so each barn is named with its time. The bare text
  // given to `add` in the test before yields just the time.
  expect(outcome()).toBe('Za humny (14:05), U lesa (14:05): shell.connection.stored')

  await Line.last.cut()
  // Without a link this call never went out, so there is no doubt about it: the reason says so,
  // and the cancellation also clears the outcome of the two before.
  const unsent = found.call({ name: 'Kopaniny' })
  calls.cancel(unsent)
  await expect(unsent).rejects.toMatchObject({ reason: 'shell.connection.notSent' })
  expect(outcome()).toBe('')
})

test('how a change ended that had to wait is told, though nobody waits for it any more', async () => {
  const { forgetOutcome, outcome } = await import('./outcome.ts')
  const ends: [error: string | undefined, told: string][] = [
    [undefined, 'shell.connection.sent'],
    ['taken', 'shell.connection.refused'],
  ]
  for (const [error, told] of ends) {
    const work = add.call('Sklep').catch(() => {})
    // Silence is told after 15 seconds at the latest, so after 17.5 the call counts as one that
    // had to wait. Until its answer comes there is nothing to tell.
    vi.advanceTimersByTime(17_500)
    expect([pulse.isSilent(), outcome()]).toEqual([true, ''])
    const { id } = Line.last.calls.at(-1)!
    Line.last.tell({ msg: 'result', id, ...(error && { error: { error, reason: 'taken', message: '' } }) })
    await work
    expect(outcome()).toBe(told)
    forgetOutcome()
  }
  // what went through at once needs no word
  const work = add.call('Sklep')
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id })
  await work
  expect(outcome()).toBe('')
})

test('a call outlives a bad line, but not ten lost links', async () => {
  const result = add.call('x').then(
    () => 'done',
    (failure: { error: string }) => failure.error,
  )
  // The call goes out once on each of ten lines, the first time and nine repetitions. The tenth
  // loss gives it up with `link.lost`, so the eleventh line hears no call.
  for (let i = 0; i < 10; i++) {
    expect(Line.last.calls).toHaveLength(1)
    await Line.last.cut()
    link.reconnect()
    await Line.last.greet()
  }
  expect(await result).toBe('link.lost')
  expect(Line.last.calls).toEqual([])
})

// After a new link the old fields stay until both subscriptions are ready, because either may
// still send them. Then whatever was not sent again goes: the owner of `barn`, and the whole
// document `gone`.
test('what was shown stays over a lost link, and goes when the server no longer sends it', async () => {
  const subscriptions = ['Names', 'Sizes'].map(name => link.subscribeByName(name, []))
  const barn = { collection: 'Test.LinkBarns', id: 'barn' }
  Line.last.tell({ msg: 'added', ...barn, fields: { name: 'Kolna', size: 3, owner: 'Eva' } })
  Line.last.tell({ msg: 'added', ...barn, id: 'gone', fields: { name: 'Seník' } })
  Seen.insert({ name: 'Kolna' })
  await Line.last.cut()
  link.reconnect()
  await Line.last.greet()
  const subs = Line.last.heard.flatMap(message => (message.msg === 'sub' ? [message.id] : []))
  const shown = () => Barns.find().fetch()

  Line.last.tell({ msg: 'added', ...barn, fields: { name: 'Nová kolna' } })
  // One of two subscriptions is ready, so the new name is in, but size, owner and `gone` must
  // still be there.
  Line.last.tell({ msg: 'ready', subs: [subs[0]!] })
  await worked()
  expect(shown()).toEqual([
    { _id: 'barn', name: 'Nová kolna', size: 3, owner: 'Eva' },
    { _id: 'gone', name: 'Seník' },
  ])
  Line.last.tell({ msg: 'changed', ...barn, fields: { size: 4 } })
  Line.last.tell({ msg: 'ready', subs: [subs[1]!] })
  await worked()
  expect(shown()).toEqual([{ _id: 'barn', name: 'Nová kolna', size: 4 }])
  // the server has never known what the page keeps for itself
  expect(Seen.find().count()).toBe(1)
  Line.last.tell({ msg: 'removed', ...barn })
  subscriptions.forEach(({ stop }) => stop())
})

// At 12.5 seconds a ping is out and nothing is told yet; at 17.5 the link is silent but open. The
// pong starts the count anew, and 50 seconds without another word close the line, whose
// `readyState` is then 3.
test('silence is told after 15 seconds and ends the link after 45', async () => {
  const silent = Line.last
  vi.advanceTimersByTime(12_500)
  expect([pulse.isSilent(), silent.heard.at(-1)]).toEqual([false, { msg: 'ping' }])
  vi.advanceTimersByTime(5000)
  expect([pulse.isSilent(), link.linkStatus(), silent.readyState]).toEqual([true, 'silent', Line.OPEN])
  silent.tell({ msg: 'pong' })
  expect(pulse.isSilent()).toBe(false)
  vi.advanceTimersByTime(50_000)
  expect(silent.readyState).toBe(3)
  expect(link.connected()).toBe(false)
})

test('who waits for an answer is left to what the device knows within ten seconds, unless a long one has begun', async () => {
  const state = () => [link.linkStatus(), Line.last.readyState]
  const answer = count.call('long')
  const { id } = Line.last.calls.at(-1)!
  // This message tells the page that the server has taken up the call, so 20 seconds without a
  // result don't count as silence.
  Line.last.tell({ msg: 'updated', methods: [id] })
  await worked()
  vi.advanceTimersByTime(20_000)
  expect(state()).toEqual(['connected', Line.OPEN])
  // nobody waits for ever where the signal went in the midst of it, and it may still come
  vi.advanceTimersByTime(30_000)
  expect(state()).toEqual(['silent', Line.OPEN])
  Line.last.tell({ msg: 'result', id, result: 7 })
  expect(await answer).toBe(7)
  expect(state()).toEqual(['connected', Line.OPEN])

  // For this call no such message comes. The link is still connected after 5 seconds and silent
  // after 10, sooner than the 15 of a line on which nobody waits.
  void count.call('none').catch(() => {})
  vi.advanceTimersByTime(5000)
  expect(state()).toEqual(['connected', Line.OPEN])
  vi.advanceTimersByTime(5000)
  expect(state()).toEqual(['silent', Line.OPEN])
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id })
})

test('work that a slow line still carries is told, and one that keeps the server busy is not', async () => {
  const work = link.callServer('Test_Far', [], 'far', { isKept: true }).result
  const { last } = Line
  // A message each second keeps the line from being silent, so slowness has to be seen from the
  // call itself. The two waits add up: not slow after 2 seconds, slow after 7.
  const wait = (seconds: number) => {
    for (let i = 0; i < seconds; i++) {
      // whatever else the page has asked for goes on arriving
      last.tell({ msg: 'changed', collection: 'Test.LinkBarns', id: 'x' })
      vi.advanceTimersByTime(1000)
    }
    return [link.connected(), pulse.isSlow()]
  }
  expect([wait(2), wait(5)]).toEqual([
    [true, false],
    [true, true],
  ])
  // From this pong on, the call still has no result but no longer counts as slow: it has arrived,
  // and the server is working on it.
  last.tell({ msg: 'pong', id: 'sent' })
  await worked()
  expect(wait(5)).toEqual([true, false])
  last.tell({ msg: 'result', id: last.calls.at(-1)!.id })
  await work
})

test('on a silent line the device answers, and what was sent or written meanwhile is done once when it revives', async () => {
  const barn = { collection: 'Test.LinkBarns' }
  const names = () => Barns.find().map(({ name }) => name)
  const settleLast = () => {
    const subs = Line.last.heard.flatMap(message => (message.msg === 'sub' ? [message.id] : []))
    Line.last.tell({ msg: 'ready', subs: subs.slice(-1) })
  }
  const small = link.subscribeByName('Small', [])
  Line.last.tell({ msg: 'added', ...barn, id: 'a', fields: { name: 'Kolna' } })
  settleLast()
  await worked()
  const [sent, asked] = [add.call('odeslaná'), count.call('asked')]
  vi.advanceTimersByTime(10_000)
  // Both calls are already counted here. Whatever lies beyond this number later was sent after the
  // line had revived.
  const before = Line.last.calls.length
  // The device knows `a` under an older name and with a size. The live document must win, so
  // `Kolna` stays, while `b` is added from the device.
  const documents = [
    { _id: 'a', name: 'Stará kolna', size: 3 },
    { _id: 'b', name: 'Seník' },
  ]
  link.standInWith({
    at: new Date(),
    subscriptions: new Map([['Large', null]]),
    documents: [['Test.LinkBarns', documents]],
    // Only `count` gets an answer from the device. For `add` it has none, so `zapsaná` must wait
    // for the server.
    answer: name => (name === count.name ? { result: 2 } : undefined),
  })
  const large = link.subscribeByName('Large', [])
  const written = add.call('zapsaná')
  expect(await Promise.all([asked, count.call('anew')])).toEqual([2, 2])
  expect([large.ready(), link.isRemembering(), names()]).toEqual([
    true,
    true,
    ['Kolna', 'odeslaná', 'Seník', 'zapsaná'],
  ])
  // While the device answers, nothing new goes out: `anew` was settled without the server, and
  // `zapsaná` is held back.
  expect(Line.last.calls).toHaveLength(before)

  // late answers come in the order of the questions
  const [first, late] = Line.last.calls.slice(-2)
  Line.last.tell({ msg: 'result', id: first!.id, result: 'first' })
  Line.last.tell({ msg: 'result', id: late!.id, result: 3 })
  expect(await sent).toBe('first')
  // A single late answer revives the line. The barn of `odeslaná` goes with its result, but
  // `Seník` stays until `Large` has been answered by the server.
  expect([link.connected(), link.isRemembering(), names()]).toEqual([true, false, ['Kolna', 'Seník', 'zapsaná']])
  expect(Line.last.calls.slice(before).map(({ params }) => params)).toEqual([['zapsaná']])
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id, result: 'second' })
  expect(await written).toBe('second')

  // what the device had put beside it goes once the server has answered, and what that had sent before stays
  settleLast()
  await worked()
  expect(Barns.find().fetch()).toEqual([{ _id: 'a', name: 'Kolna' }])
  small.stop()
  large.stop()
  Line.last.tell({ msg: 'removed', ...barn, id: 'a' })
  await worked()
})

test('whoever looks at the page is connected within seconds of his signal, and at once when the browser knows of it', async () => {
  const looking = vi.spyOn(document, 'hidden', 'get').mockReturnValue(false)
  // Twelve links are lost in a row without a greeting. If the pause between attempts grew without
  // limit, the 6.5 seconds after the next loss would not bring a new line.
  for (let attempt = 0; attempt < 12; attempt++) {
    await Line.last.cut()
    vi.advanceTimersByTime(6500)
  }
  const hanging = Line.last
  await hanging.cut()
  vi.advanceTimersByTime(6500)
  expect(Line.last).not.toBe(hanging)
  const begun = Line.last
  dispatchEvent(new Event('online'))
  expect(Line.last).not.toBe(begun)
  looking.mockRestore()
})

test('a phone that has slept for long gets a new link at once', () => {
  const before = Line.last
  // The clock jumps ten minutes without a timer firing, as on a sleeping device. The next 4
  // seconds of timers must be enough to notice it and replace the line.
  vi.setSystemTime(Date.now() + 600_000)
  vi.advanceTimersByTime(4000)
  expect(before.readyState).toBe(3)
  expect(Line.last).not.toBe(before)
})

test('much that arrives at once is taken in bit by bit and in its order', async () => {
  // between two of its messages to itself a page draws and answers; Node alone would go on without a break
  const turns = vi.spyOn(MessagePort.prototype, 'postMessage')
  const names: string[] = []
  Barns.find().observe({
    added({ name }) {
      names.push(name)
      // Each barn keeps the page busy for a real millisecond, so sixty of them are too much for
      // one turn. The count of `postMessage` calls shows that breaks were made.
      for (const until = performance.now() + 1; performance.now() < until;);
    },
  })
  for (let i = 0; i < 60; i++)
    Line.last.tell({ msg: 'added', collection: 'Test.LinkBarns', id: `${i}`, fields: { name: `${i}` } })
  expect(names).toEqual([])
  await vi.waitFor(() => expect(names).toHaveLength(60))
  expect(names).toEqual(Array.from({ length: 60 }, (_, i) => `${i}`))
  expect(turns.mock.calls.length).toBeGreaterThan(5)
})

// Unpacking takes time, so a plain message behind a packed one could overtake it. The plain
// `Stodola` must wait for `Kolna`, and the link may count as lost only after `Seník`.
test('what follows a packed message is taken in after it, and so is the end of the link', async () => {
  const barn = { collection: 'Test.LinkBarns', id: 'packed' }
  const names: string[] = []
  const hear = ({ name }: { name: string }) => void names.push(name)
  const stop = Barns.find('packed').observe({ added: hear, changed: hear })
  const pack = async (message: ToBrowser) => {
    const stream = new Response(encode(message)).body!.pipeThrough(new CompressionStream('deflate-raw'))
    return { data: await new Response(stream).arrayBuffer() }
  }
  const first = await pack({ msg: 'added', ...barn, fields: { name: 'Kolna' } })
  const last = await pack({ msg: 'changed', ...barn, fields: { name: 'Seník' } })
  expect(Line.last.heard[0]).toMatchObject({ msg: 'connect', packed: true })
  Line.last.onmessage?.(first)
  Line.last.tell({ msg: 'changed', ...barn, fields: { name: 'Stodola' } })
  Line.last.onmessage?.(last)
  // It isn't awaited, so that the end of the link arrives while the messages before it are still
  // being unpacked.
  void Line.last.cut()
  await vi.waitFor(() => expect(link.connected()).toBe(false))
  expect(names).toEqual(['Kolna', 'Stodola', 'Seník'])
  stop()
})

test('leaving the page asks as long as a change waits, but not when the program itself leaves', async () => {
  // `dispatchEvent` returns false when a listener has prevented the default, which is how a page
  // asks before it is left.
  const asks = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(asks()).toBe(false)
  const saving = add.call('Sýpka')
  expect(asks()).toBe(true)
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id })
  await saving
  expect(asks()).toBe(false)
  // what can't be tried here may be carried out there
  const unknown = rename.call('Chlév')
  expect(asks()).toBe(true)
  Line.last.tell({ msg: 'result', id: Line.last.calls.at(-1)!.id })
  await unknown
  void add.call('Chlév')
  // The call just made is still unanswered, so a question would be due; letting go suppresses it.
  calls.letGo()
  expect(asks()).toBe(false)
})
