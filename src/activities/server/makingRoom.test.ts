import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { addDays, dayOf, localInstant } from '../../core/data/dates.ts'
import { formatHour } from '../../core/data/formatting.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Activities, type Activity } from '../data/activities.ts'
import { lostWithWork } from '../data/confirming.ts'
import type { ActivityEdits } from '../data/saving.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
})
beforeEach(async () => {
  jana = await server.person(`${crypto.randomUUID()}@farma.cz`)
})
afterAll(() => server.close())

const yesterday = dayOf(addDays(new Date(), -1))
/** Yesterday, or today where that stands before the time. */
const at = (text: string) => {
  const [time = '', day] = text.split(' ').reverse()
  return localInstant(day ? dayOf(new Date()) : yesterday, time)
}
const save = (given: ActivityEdits) => jana.call<Activity>('Kelmora_Activities_SubmitActivity', given)
/** "15:42–18:42", as the phone had it that told the length at this time; typed hours without one. */
const write = (note: string, span: string, told?: string, more?: ActivityEdits) => {
  const [from_date, to_date] = span.split('–').map(at)
  const length_told = told ? at(told) : null
  return save({
    activity_type: 'tilling',
    done: true,
    driver_id: jana.userId,
    note,
    from_date,
    to_date,
    length_told,
    ...more,
  })
}
async function day(): Promise<string[]> {
  const works = await jana.call<Activity[]>('Kelmora_Activities_Filter', {})
  return works
    .sort((one, other) => +one.from_date - +other.from_date)
    .map(({ note, from_date, to_date }) => `${note} ${formatHour(from_date)}–${formatHour(to_date)}`)
}

test('an evening that was written down without a signal arrives in the order in which it was told', async () => {
  await write('Vláčení', '15:42–18:42', '18:42')
  await write('Setí', '14:43–18:43', '18:43')
  await write('Válení', '16:44–18:44', '18:44')
  expect(await day()).toEqual(['Vláčení 09:44–12:44', 'Setí 12:44–16:44', 'Válení 16:44–18:44'])
})

test('what two devices tell of the day before lies one behind the other', async () => {
  await write('Orba', '07:00–11:00', 'dnes 07:10')
  await write('Podmítka', '07:00–09:00', 'dnes 07:20')
  await write('Kypření', '11:00–13:00', 'dnes 07:11')
  expect(await day()).toEqual(['Orba 07:00–11:00', 'Kypření 11:00–13:00', 'Podmítka 13:00–15:00'])
})

const onField = (land_area_id: string) => ({ land_areas: [{ land_area_id, covered_area: 1 }] })

test.each([
  ['takes the time of works on other land, which were done before it', 'horni', 'Orba 09:23–12:23'],
  ['is the same work as one that was told on its land', 'dolni', 'Orba 15:30–18:30'],
])('a ride that is confirmed later %s', async (_, field, standing) => {
  await write('Orba', '15:30–18:30', '18:30', onField(field))
  const hours = { from_date: at('12:23'), to_date: at('18:30') }
  const found = { activity_type: 'scout_undecided', proposed_by_scout: true, is_not_confirmed: true, note: 'Jízda' }
  const id = asUser(jana.userId, () =>
    Activities.insert({ ...found, ...hours, ...onField('dolni'), driver_id: jana.userId }),
  )
  expect(await day()).toContain('Orba 15:30–18:30')
  await jana.call('Kelmora_Activities_ChangeActivityType', { id, activityType: 'tilling' })
  expect(await day()).toEqual(expect.arrayContaining([standing, 'Jízda 12:23–18:30']))
})

test('a work that comes back from the archive finds its place beside what was told meanwhile', async () => {
  const { _id: id } = await write('Orba', '16:30–18:00', '18:00')
  await jana.call('Kelmora_Activities_ArchiveActivity', { id })
  await write('Setí', '16:10–18:10', '18:10')
  await jana.call('Kelmora_Activities_ArchiveActivity', { id, returnFromArchive: true })
  expect(await day()).toEqual(['Orba 14:40–16:10', 'Setí 16:10–18:10'])
})

const dose = { note: 'po dešti' }
test.each<[string, (work: Activity) => ActivityEdits, string[]]>([
  ['something else than its time', () => dose, ['po dešti 13:52–16:52', 'Válení 16:52–18:52']],
  [
    'its length',
    ({ length_told }) => ({ done: true, from_date: at('16:50'), to_date: at('18:50'), length_told }),
    ['Orba 14:52–16:52', 'Válení 16:52–18:52'],
  ],
  [
    'its hours, which stay as they are typed',
    () => ({ done: true, from_date: at('15:50'), to_date: at('18:00'), length_told: null }),
    ['Válení 13:50–15:50', 'Orba 15:50–18:00'],
  ],
])('whoever has a work open that moves meanwhile puts right %s', async (_, change, standing) => {
  const opened = await write('Orba', '15:50–18:50', '18:50')
  await write('Válení', '16:52–18:52', '18:52')
  const edits = change(opened)
  const before = Object.fromEntries(
    Object.keys(edits)
      .filter(field => field !== 'length_told')
      .map(field => [field, opened[field as keyof Activity]]),
  )
  await save({ ...edits, _id: opened._id, before, opened })
  expect(await day()).toEqual(standing)
})

test('hours that a colleague has typed meanwhile are a question all the same, and are not moved any more', async () => {
  const opened = await write('Orba', '15:50–18:50', '18:50')
  const { _id, done, from_date, to_date, length_told } = opened
  const [before, typed] = [
    { done, from_date, to_date },
    { done, from_date: at('14:00'), to_date: at('17:00') },
  ]
  await save({ _id, ...typed, before, opened })
  const longer = { done, from_date: at('14:50'), to_date, length_told }
  await expect(save({ _id, ...longer, before, opened })).rejects.toMatchObject({ error: 'common.changedMeanwhile' })
  await write('Válení', '16:00–18:52', '18:52')
  expect(await day()).toEqual(['Válení 11:08–14:00', 'Orba 14:00–17:00'])
})

test.each<[string, () => ActivityEdits]>([
  ['was sprayed in the evening, and is printed with its hours,', () => ({ activity_type: 'spraying' })],
  ['a colleague has helped with, who has works of his own,', () => ({ coworkers: [jana.userId!] })],
])('what %s stays where it was told', async (_, more) => {
  await write('Večer', '19:30–20:30', '20:30', more())
  await write('Podmítka', '14:30–19:30', '21:15')
  await write('Válení', '19:15–21:15', '21:15')
  expect(await day()).toContain('Večer 19:30–20:30')
})

test('sprayings that are written down with the rest of the day keep their place in it', async () => {
  const spraying = { activity_type: 'spraying' }
  await write('Postřik', '17:24–18:04', '18:04', { ...spraying, ...onField('dolni') })
  await write('Setí', '16:35–18:05', '18:05', onField('dolni'))
  await write('Hnojení', '17:06–18:06', '18:06', onField('horni'))
  await write('Druhý postřik', '17:27–18:07', '18:07', { ...spraying, ...onField('horni') })
  expect((await day()).map(work => work.replace(/ [\d:–]+$/, ''))).toEqual([
    'Postřik',
    'Setí',
    'Hnojení',
    'Druhý postřik',
  ])
})

test('whoever has seen a work before it made room may delete it', async () => {
  const seen = await write('Orba', '16:50–18:50', '18:50')
  await write('Válení', '17:52–18:52', '18:52')
  const before = { [seen._id]: lostWithWork(seen) }
  await jana.call('Kelmora_Activities_RemoveActivity', { id: seen._id, before })
  expect(await day()).toEqual(['Válení 17:52–18:52'])
})
