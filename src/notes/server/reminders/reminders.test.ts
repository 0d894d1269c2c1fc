/*
 * Submits reminders through the server's methods, runs sendReminders at chosen times and compares
 * the subjects of the mails in the outbox. A context named lease, with a single record in memory,
 * stands for what reminders are about. The clock is faked where dates are judged against today,
 * and given back at the end of the test. Mails pile up from test to test, so a test either counts
 * from where it began or looks for a subject of its own.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import { asUser, settings } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { type ReminderEvent, Reminders } from '../../data/reminders.ts'
import { remindsOf } from '../../data/reminderContexts.ts'
import { firstDay } from '../../data/sendingDates.ts'
import './reminders.ts'
import { sendReminders } from './sending.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

/**
 * The markup in the name is there for the preview, which has to escape it.
 */
const leases = new Map([['potok', { name: 'Pacht <b>U potoka</b>' }]])
remindsOf('lease', {
  see: 'real_estates.view',
  change: 'real_estate.edit',
  find: id => leases.get(id),
  mail: ({ name }, lease) => ({ subject: name ?? '', text: `Končí ${lease.name}` }),
})

const outbox = join(settings.dataDir, 'outbox')
const mails = () => (existsSync(outbox) ? readdirSync(outbox).filter(name => name.endsWith('.eml')) : [])
/**
 * The outbox is in the common data folder, so what lay there before these tests is left out of the
 * count.
 */
const older = new Set(mails())
/**
 * Gives every subject sent since the file was loaded, not just those of the last run. They are
 * sorted because the order of file names says nothing about the order of sending.
 */
const sent = () =>
  mails()
    .filter(name => !older.has(name))
    .map(name => /^Subject: (.*)$/m.exec(readFileSync(join(outbox, name), 'utf8'))![1])
    .sort()
/**
 * A time without a zone is read as local time, so the hours hold wherever the tests run.
 */
const at = (text: string) => new Date(`${text}:00`)

test('each reminder goes once on its day, and none outside its lease', async () => {
  const jana = await server.person('jana@pripominky.cz')
  // Only Date is faked: timers go on for real, so calls to the server can still finish.
  vi.useFakeTimers({ toFake: ['Date'], now: at('2026-01-10T09:00') })
  const submit = (event: object) =>
    jana.call<ReminderEvent>('Orvana_Events_SubmitEvent', {
      template: 'default',
      context: 'lease',
      context_id: 'potok',
      repetition: 'monthly',
      first_send_date: at('2026-01-31T08:00'),
      ...event,
    })
  const rent = await submit({ name: 'Rent' })
  await submit({ name: 'Ends', active_to: at('2026-02-15T00:00') })
  await submit({ name: 'Once', repetition: 'once', first_send_date: at('2026-01-10T08:30') })

  // The lists add up from row to row. Rent, begun on 31 January, goes on 28 February as that month
  // has no 31st; by 31 May the dates of March, April and May have passed, yet a single mail makes
  // up for them. Ends has its next date after 15 February and goes just once.
  for (const [now, expected] of [
    ['2026-01-10T09:05', ['Once']],
    ['2026-01-31T07:55', ['Once']],
    ['2026-01-31T08:00', ['Ends', 'Once', 'Rent']],
    ['2026-02-28T07:55', ['Ends', 'Once', 'Rent']],
    ['2026-02-28T08:05', ['Ends', 'Once', 'Rent', 'Rent']],
    // three dates were missed
    ['2026-05-31T12:00', ['Ends', 'Once', 'Rent', 'Rent', 'Rent']],
    ['2026-06-01T12:00', ['Ends', 'Once', 'Rent', 'Rent', 'Rent']],
  ] as const) {
    // two runs at once, as after a restart
    await Promise.all([sendReminders(at(now)), sendReminders(at(now))])
    expect(sent(), now).toEqual(expected)
  }
  // The day is still reckoned from the 31st: June gets its last day, the 30th, not the 28th that
  // February had.
  expect(Reminders.findOne(rent._id)?.next_send_date).toEqual(at('2026-06-30T08:00'))

  // a corrected word changes neither its date nor its end
  const { user_id: _user, company_id: _company, created: _created, ...whole } = Reminders.findOne({ name: 'Ends' })!
  // The _id is among what is sent back, so this changes the stored reminder and makes no second
  // one.
  await submit({ ...whole, name: 'Ended' })
  expect(Reminders.findOne(whole._id)).toMatchObject({ name: 'Ended', active_to: at('2026-02-15T00:00') })
  // Its plan is the same, so the date isn't reckoned anew. There was none left after January, and
  // the correction must not bring one back.
  expect(Reminders.findOne(whole._id)?.next_send_date ?? null).toBeNull()
  vi.useRealTimers()
})

test('what is due in the last minute of a lease still goes, and what was missed by days does not', async () => {
  const jana = await server.person('jana@pulnoc.cz')
  vi.useFakeTimers({ toFake: ['Date'], now: at('2026-01-10T09:00') })
  const about = { template: 'default', context: 'lease', context_id: 'potok', repetition: 'once' }
  // The date of sending and the end are the same second, so any run that comes later comes after
  // the end.
  const ends = { first_send_date: new Date('2026-03-31T23:59:59'), active_to: new Date('2026-03-31T23:59:59') }
  const before = sent().length
  await jana.call('Orvana_Events_SubmitEvent', { ...about, ...ends, name: 'Midnight' })
  // One second late is still in time, while the run of 3 April, two days after the end, sends
  // nothing.
  await sendReminders(at('2026-04-01T00:00'))
  expect(sent().length - before).toBe(1)
  await jana.call('Orvana_Events_SubmitEvent', { ...about, ...ends, name: 'Late' })
  await sendReminders(at('2026-04-03T00:00'))
  expect(sent().length - before).toBe(1)
  vi.useRealTimers()
})

// The first and the last day of validity both count, and the days right next to them are refused,
// each with its own reason.
test.each([
  ['2026-12-31', 'notes.reminders.beforeBegin'],
  ['2027-01-01', undefined],
  ['2027-12-31', undefined],
  ['2028-01-01', 'notes.reminders.afterEnd'],
])('a reminder on %s of what holds through 2027 is refused with: %s', async (day, reason) => {
  const jana = await server.person(`jana@${day}.cz`)
  vi.useFakeTimers({ toFake: ['Date'], now: at('2026-12-24T09:00') })
  // A bare date is midnight in UTC. A reminder for nine in the morning of 31 December is accepted
  // all the same, so the end is not cut off at that midnight.
  const validity = { active_from: new Date('2027-01-01'), active_to: new Date('2027-12-31') }
  const plan = { repetition: 'once', first_send_date: at(`${day}T09:00`), ...validity }
  const about = { template: 'default', context: 'lease', context_id: 'potok', name: 'Konec' }
  const submitted = jana.call('Orvana_Events_SubmitEvent', { ...about, ...plan })
  await (reason ? expect(submitted).rejects.toMatchObject({ reason }) : submitted)
  // A day before the validity moves to its first day and keeps its hour: 25 December at nine
  // becomes 1 January at nine.
  expect(firstDay(at('2026-12-25T09:00'), validity.active_from)).toEqual(at('2027-01-01T09:00'))
  vi.useRealTimers()
})

test('one that is stored with a slip of the pen holds up no other', async () => {
  const jana = await server.person('jana@letopocty.cz')
  const about = { template: 'default', context: 'lease', context_id: 'potok', repetition: 'yearly' }
  const submit = (name: string, first_send_date: Date) =>
    jana.call<ReminderEvent>('Orvana_Events_SubmitEvent', { ...about, name, first_send_date })
  // The year 202 is refused on submitting, so below it has to be written straight into the record.
  await expect(submit('Slip', new Date('0202-01-01'))).rejects.toMatchObject({ error: 501 })
  const ids = [await submit('Slip', at('2026-01-10T09:00')), await submit('Other', at('2026-01-10T09:00'))].map(
    ({ _id }) => _id,
  )
  Reminders.update(ids[0], { $set: { first_send_date: new Date('0202-01-10') } })
  const now = new Date()
  // Both are made due at once, so that one run has to deal with the slip and the other together.
  Reminders.update({ _id: { $in: ids } }, { $set: { next_send_date: now } }, { multi: true })
  await sendReminders(now)
  // Both must be marked as sent and have a next date in the future, even the one whose years are
  // counted from 202.
  expect(Reminders.find({ _id: { $in: ids }, sent: now, next_send_date: { $gt: now } }).count()).toBe(2)
})

test('an address that may be a stranger’s hears of ten things in a day, the rest comes where she signs in, and after fifty on the next', async () => {
  const jana = await server.person('jana@zahlceni.cz')
  await jana.call('Orvana_User_SaveUserInfoMail', 'cizi@jinde.cz')
  vi.useFakeTimers({ toFake: ['Date'], now: at('2026-03-10T09:00') })
  // The next date is set by hand, as these are inserted without the submit method that would
  // reckon it.
  const plan = { repetition: 'once', first_send_date: new Date(), next_send_date: new Date() } as const
  asUser(jana.userId, () => {
    for (let i = 0; i < 53; i++)
      Reminders.insert({ ...plan, template: 'default', context: 'lease', context_id: 'potok', name: 'Flood' })
  })
  // The first run stops at fifty, and another on the same day adds nothing. The three left over go
  // on the next day.
  for (const [day, count] of [
    ['2026-03-10T09:05', 50],
    ['2026-03-10T10:00', 50],
    ['2026-03-11T10:00', 53],
  ] as const) {
    vi.setSystemTime(at(day))
    await sendReminders(new Date())
    expect(sent().filter(subject => subject === 'Flood')).toHaveLength(count)
  }
  const isToStranger = (name: string) => /^To: cizi@/m.test(readFileSync(join(outbox, name), 'utf8'))
  const toStranger = mails().filter(name => !older.has(name) && isToStranger(name))
  // Ten on the first day and three on the second. The other forty of the first day went to the
  // address she signs in with.
  expect(toStranger).toHaveLength(13)
  vi.useRealTimers()
})

test('the preview escapes, and a stranger learns nothing', async () => {
  const jana = await server.person('jana@nahled.cz')
  const event = { context: 'lease', context_id: 'potok', template: 'default', name: 'Konec' }
  const preview = await jana.call('Orvana_Events_GetEmailPreview', event)
  expect(preview).toEqual({ subject: 'Konec', body: 'Končí Pacht &#60;b&#62;U potoka&#60;/b&#62;' })
  const plan = { first_send_date: new Date(), repetition: 'once' }
  const { _id } = await jana.call<ReminderEvent>('Orvana_Events_SubmitEvent', { ...event, ...plan })
  const karel = await server.person('karel@nahled.cz')
  // He gets the same 404 as for an id that doesn't exist, so the answer doesn't tell him that
  // there is such a reminder.
  for (const method of ['GetEmailPreview', 'DeleteEvent'])
    await expect(karel.call(`Orvana_Events_${method}`, { _id })).rejects.toMatchObject({ error: 404 })
  const elsewhere = { context: 'lease', context_id: 'nikde' }
  const list = (about: object) => jana.call('Orvana_Events_GetEventsByContextAndContextId', about)
  await expect(list(elsewhere)).rejects.toMatchObject({ error: 404 })
  // An unknown context is refused as a missing right, before any record is looked for; a known one
  // with an unknown record is a 404.
  await expect(list({ ...elsewhere, context: 'unknown' })).rejects.toMatchObject({ error: 601 })
})
