/*
 * Sends texts for made-up farms to a small HTTP gateway on this machine, and checks what arrives
 * there, how often, and when sending is refused. The gateway notes each request in heard and
 * answers as status and isLost say, which the tests set. Repeated attempts need no waiting, as
 * sendWaiting is told a later time. The tests share one server and its settings, and what they
 * send counts for the same day. So they use farms and numbers of their own, and put back the
 * limits they change.
 */
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { Users } from '../../accounts/users.ts'
import { settings } from '../../settings/server/settings.ts'
import { testServer, turnsDuring } from '../../testing.ts'
import { fullNumber, onTextGivenUp, sendText as send, sendWaiting, TextMessages, textMessages } from './messages.ts'

let server: Awaited<ReturnType<typeof testServer>>
const heard: { body: string; headers: IncomingHttpHeaders }[] = []
let status = 202
let isLost = false
const gateway = createServer((request, response) => {
  let body = ''
  request.on('data', (chunk: Buffer) => (body += chunk.toString()))
  request.on('end', () => {
    heard.push({ body, headers: request.headers })
    // The request has been heard by now, so the sender loses only the answer and can't know
    // whether the text was taken.
    if (isLost) request.socket.destroy()
    else response.writeHead(status, { location: '/login' }).end()
  })
})
beforeAll(async () => {
  server = await testServer()
  // Port 0 lets the system choose a free one, which is known only once the gateway listens.
  await new Promise<void>(done => gateway.listen(0, '127.0.0.1', done))
  const url = `http://127.0.0.1:${(gateway.address() as AddressInfo).port}/sms`
  // Two texts in a day are few enough to reach the limit quickly. The value of the header has a
  // colon of its own, so only the first one may part it from the name.
  settings.sms = {
    url,
    header: 'x-key: tajny: klic',
    body: '{"to":"{phone}","text":"{text}","ref":"{id}"}',
    mostInDay: 2,
    mostOfAllInDay: 100,
    countries: ['420', '421'],
  }
})
// A text that arrives after its test would be counted in the next one, which is why tests wait for
// the full number before they end.
afterEach(() => void (heard.length = 0))
afterAll(async () => {
  gateway.close()
  await server.close()
})

/**
 * The address follows from the farm unless a test gives one, as farms with the same letter box
 * would share one measure.
 */
const sendText = (farm: string, phone: string, text: string, verified = true, address = `${farm}@farma.cz`) =>
  send({ _id: `${farm} jana`, companyId: farm, emails: [{ address, verified }], profile: { phone } }, text)

const HOUR = 3_600_000
const later = (hours: number) => sendWaiting(new Date(Date.now() + hours * HOUR))

test('what a gateway did not take is tried again with the same id, and sent once', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  status = 500
  sendText('farm', '603 123 456', 'Mráz „pod lesem“: −2 °C')
  await expect.poll(() => heard.length).toBe(1)
  await expect.poll(() => log.mock.calls.length).toBe(1)
  expect(JSON.stringify(log.mock.calls)).not.toContain('tajny')
  status = 202
  // Two rounds at once must not both send the waiting text, and the third finds it already taken:
  // with the refused attempt that makes two requests.
  await Promise.all([later(0.1), later(0.1)])
  await later(0.2)
  expect(heard).toHaveLength(2)
  const [first, second] = heard.map(({ body }) => JSON.parse(body) as object)
  // The whole body is the same, with it the id, by which a gateway can tell a repeated text from a
  // new one.
  expect(second).toEqual(first)
  expect(first).toMatchObject({ to: '+420603123456', text: 'Mraz "pod lesem": -2 C' })
  expect(heard[0]!.headers['x-key']).toBe('tajny: klic')
  log.mockRestore()
})

test('what a sensor with a very long name tells is one message, as long and as plain as one may be', async () => {
  // The name alone has 200 characters. The text is cut to 160 from within the name, so that the
  // temperature and the limit at its end survive.
  sendText('farm', '603 123 456', `${'[Ž^]'.repeat(50)}: teplota −5 °C, pod kritickou mezí 0 °C.`)
  await expect.poll(() => heard.length).toBe(1)
  const { text } = JSON.parse(heard[0]!.body) as { text: string }
  expect(text).toHaveLength(160)
  expect(text).toMatch(/^\(Z\).*: teplota -5 C, pod kritickou mezi 0 C\.$/)
})

// Nine digits get the home prefix, a number that has its prefix keeps it, 00 counts as a plus, and
// without digits there is no number.
test.each([
  ['603 123 456', '+420603123456'],
  ['420603123456', '+420603123456'],
  ['00421 903 123 456', '+421903123456'],
  [' - ', undefined],
])('"%s" is the number %s', (phone, number) => expect(fullNumber(phone)).toBe(number))

test.each([
  ['refuses a number', 400, false, [true, 5, 'given up']],
  ['sends us to its page', 302, false, [true, 5, 'given up']],
  ['loses its answers', 202, true, [true, 5]],
])(
  'a gateway that %s uses up nobody’s share, and only a text that surely failed is told anew',
  async (name, says, loses, ended) => {
    const log = vi.spyOn(console, 'error').mockReturnValue()
    const givenUp: string[] = []
    onTextGivenUp(id => void givenUp.push(id))
    ;[status, isLost] = [says, loses]
    const id = sendText(name, `603 123 ${says}`, 'x')
    // The first round only waits for the attempt that sendText makes itself. Five attempts are the
    // most, so the sixth round adds neither a request nor a line in the log.
    for (const [i, hours] of [0, 0.1, 0.3, 0.6, 1.7, 1.8].entries()) {
      if (i) await later(hours)
      await expect.poll(() => log.mock.calls.length).toBe(Math.min(5, i + 1))
    }
    // Where the answer was lost the text may have arrived, so nobody is told that it was given up.
    // A redirect is not followed, or the gateway would have heard more than five requests.
    expect([
      heard.every(({ body }) => body.includes(id)),
      heard.length,
      ...(givenUp.length ? ['given up'] : []),
    ]).toEqual(ended)
    ;[status, isLost] = [202, false]
    // Two texts are a farm's whole measure for the day. Both still go, so the failed one has been
    // given back: five requests and these two make seven.
    for (let i = 0; i < 2; i++) sendText(name, `603 124 ${says}`, 'x')
    await expect.poll(() => heard.length).toBe(7)
    log.mockRestore()
  },
)

test('many farms of one letter box have one share, and all farms together have no more than theirs', async () => {
  const sendFrom = (i: number, address: string) => () => sendText(`farm ${i}`, `604 000 00${i}`, 'x', true, address)
  const usedUp = 'common.services.smsUsedUp'
  // What follows a plus and capital letters make no other letter box, so the third text of petr is
  // refused though it comes from a third farm.
  for (const i of [1, 2]) sendFrom(i, `petr+${i}@farma.cz`)()
  expect(sendFrom(3, 'Petr@farma.cz')).toThrow(usedUp)
  sendFrom(4, 'pavel@farma.cz')()
  // At least three texts have been taken today, so a farm with a letter box of its own is refused
  // as well.
  settings.sms.mostOfAllInDay = 3
  expect(sendFrom(5, 'ivan@farma.cz')).toThrow(usedUp)
  settings.sms.mostOfAllInDay = 100
  await expect.poll(() => heard.length).toBe(3)
})

const longAgo = () => new Date(Date.now() - 60 * 24 * HOUR)
/** Sends from a farm that was founded then. */
function farmSince(createdAt: Date): (phone: number) => string {
  // The age of the farm is that of its owner's record. His id also goes into the farm's id and
  // address, so every call makes a farm that shares no measure through either.
  const companyOwnerId = Users.insert({ createdAt })
  const companyId = `farm of ${companyOwnerId}`
  const emails = [{ address: `${companyOwnerId}@farma.cz`, verified: true }]
  const person = { _id: `${companyId} jana`, companyId, companyOwnerId, emails }
  return phone => send({ ...person, profile: { phone: `${phone}` } }, 'x')
}

test('whoever founds a farm and names a stranger’s phone takes nothing from him, and soon has named enough', async () => {
  const phone = 608_000_000
  const stranger = farmSince(new Date())
  for (let i = 0; i < 2; i++) stranger(phone)
  // Two texts from one new farm use up what all new farms may send to this phone. A farm known for
  // long still has its own two.
  expect(() => farmSince(new Date())(phone)).toThrow('common.services.smsUsedUp')
  const farmer = farmSince(longAgo())
  for (let i = 0; i < 2; i++) farmer(phone)
  const { mostInDay } = settings.sms
  // Raised so that the farm's daily measure does not stop it before the number of phones it may
  // name does.
  settings.sms.mostInDay = 50
  const [namesMany, known] = [farmSince(new Date()), farmSince(longAgo())]
  for (let i = 1; i <= 5; i++) namesMany(phone + i)
  expect(() => namesMany(phone + 6)).toThrow('common.services.smsUsedUp')
  for (let i = 1; i <= 6; i++) known(phone + i)
  // The sixth phone was refused, but one already named costs no further place. In all 2, 2, 5, 6
  // and 1 texts were taken, which makes 16.
  namesMany(phone + 5)
  settings.sms.mostInDay = mostInDay
  await expect.poll(() => heard.length).toBe(16)
  TextMessages.remove({})
})

test('new farms have a part of the day’s messages together, and leave the rest to those that are known', async () => {
  // Each farm sends one text to a phone of its own, so neither the measure of a farm nor that of a
  // phone is reached. The next new farm is refused, while a known one may still write to the same
  // phone.
  for (let i = 0; i < 25; i++) farmSince(new Date())(605_000_000 + i)
  expect(() => farmSince(new Date())(605_000_100)).toThrow('common.services.smsUsedUp')
  farmSince(longAgo())(605_000_100)
  await expect.poll(() => heard.length).toBe(26)
})

test('a few dozen farms do not use up the messages of all others', async () => {
  const { mostInDay } = settings.sms
  // With 10 for each farm and 200 for all, twenty farms could take everything if nothing held them
  // back.
  Object.assign(settings.sms, { mostInDay: 10, mostOfAllInDay: 200 })
  const isTaken = (farm: number) => {
    try {
      return !!sendText(`flood ${farm}`, `${606_000_000 + farm}`, 'x')
    } catch {
      return false
    }
  }
  // The farms come one after another, each with 12 attempts, so the last has its turn when 39
  // others have taken what they could get.
  const taken = Array.from({ length: 40 }, (_, farm) => Array.from({ length: 12 }, () => isTaken(farm)).filter(Boolean))
  // what they have taken counts for the rest of the day
  Object.assign(settings.sms, { mostInDay, mostOfAllInDay: 10_000 })
  expect(taken.at(-1)).not.toHaveLength(0)
  await expect.poll(() => heard.length).toBe(taken.flat().length)
})

test('others have their turn while very many messages are tried again', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const { mostInDay } = settings.sms
  settings.sms.mostInDay = 1000
  let tried = 0
  // Stands in for the gateway and fails each time, so that all 100 texts go on waiting. The count
  // tells how far the sending has come.
  textMessages.use(() => Promise.reject(new Error(`Busy ${++tried}`)))
  for (let i = 0; i < 100; i++) sendText('frost', '607 123 456', 'x')
  await expect.poll(() => tried).toBe(100)
  const seen = new Set<number>()
  await turnsDuring(
    () => later(0.1),
    () => seen.add(tried),
  )
  // Each text was tried once at first and once again, which makes 200. More than five different
  // counts seen on the way show that the round let other work in between.
  expect([tried, seen.size > 5]).toEqual([200, true])
  textMessages.use(undefined!)
  settings.sms.mostInDay = mostInDay
  log.mockRestore()
})

test('what waited for hours is sent no more, and a farm has its share of a day', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  status = 500
  sendText('other', '+421903123456', 'x')
  await expect.poll(() => log.mock.calls.length).toBe(1)
  // Four hours on, the text is too old to be sent. The gateway has still heard one request, so
  // what the test before left waiting is not sent either.
  await later(4)
  expect(heard).toHaveLength(1)
  // The text that grew too old no longer counts, so the farm has both texts of its day left, and
  // only the third is refused.
  for (const text of ['y', 'z']) sendText('other', '603', text)
  expect(() => sendText('other', '603', 'z')).toThrow('common.services.smsUsedUp')
  // many farms may have one phone, but it rings no more often for that
  for (const farm of ['one', 'two']) sendText(farm, '603 999 999', 'x')
  // The same phone written with its prefix: numbers are compared in full, so another spelling
  // gives no new measure.
  expect(() => sendText('three', '+420603999999', 'x')).toThrow('common.services.smsUsedUp')
  // Its prefix is neither of the two countries in the settings.
  expect(() => sendText('three', '+906 090 123 456', 'x')).toThrow('common.services.smsAbroad')
  expect(() => sendText('three', '603', 'x', false)).toThrow('common.services.smsNotProved')
  settings.sms.url = ''
  expect(() => sendText('third', '603', 'z')).toThrow('common.services.smsOff')
  log.mockRestore()
})
