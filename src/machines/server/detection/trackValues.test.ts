/*
 * Checks what becomes of a machine's records when positions come late or come again, and when
 * people confirm, type into, merge, archive or delete them. A test gets a farm from `atWork`,
 * drives minutes of one simulated hour with `tell`, acts as the farmer through the other helpers,
 * tells more, and compares `spans`, which reads like "spraying 0-60". The server and its data are
 * shared by the whole run, so a counter keeps the farms apart. `tell`, `change` and `confirm` wait
 * for the measuring, so hectares can be read as soon as they return.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../activities/server/index.ts'
import '../../../reports/server/index.ts'
import { Activities, type Activity } from '../../../activities/data/activities.ts'
import { Fuel } from '../../../core/data/fuel.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { fieldWay } from '../simulator/ways.ts'
import { asUser } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { Machines } from '../../data/machines.ts'
import '../index.ts'
import { detect } from './follow.ts'
import { allMeasured } from './measuring.ts'
import { eastOf, farmOf, MINUTE, polygon, road, sprayed, work, worksOf } from './testing.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

let farms = 0

/** A tractor that works a field for an hour, of which its unit tells parts in any order. */
async function atWork(way = work) {
  const person = await server.person(`traktorista-${++farms}@farma.cz`)
  const { drive, field } = await farmOf(person, `told-${farms}`)
  // works of two years aren't merged
  const begun = new Date().setHours(-12, 0, 0, 0)
  // Minute 0 is noon of yesterday, since hour -12 counts back from today's midnight. The hour of
  // work so lies within one day, and on the first of January still within one year.
  const at = (minute: number) => begun + minute * MINUTE
  /** Tells of minutes such as "0-12 40-60", and looks at them when the machine has long gone, or at another one. */
  const tell = async (spans: string, now = 150) => {
    // An empty string splits into one empty piece, which the filter drops, so `tell('')` drives
    // nothing and just looks once more.
    for (const span of spans.split(' ').filter(Boolean)) {
      const [from = 0, to = 0] = span.split('-').map(Number)
      // The last argument spreads the way over the whole hour, so a span drives its own share of
      // it: 0-20 is a third of `work.length`, which the distance checks below count on. Minutes
      // may be fractions: 30-30.1 is six seconds.
      drive(way, at(from), at(to), undefined, undefined, [begun, at(60)])
    }
    // The look comes first and the measuring that it sets off is waited for after it. Without the
    // wait a test could read hectares that aren't there yet.
    await detect(at(now))
    await allMeasured()
  }
  const change = async (id: string, torso: object) => {
    await person.call('Kelmora_Activities_UpdateActivity', { id, torso })
    await allMeasured()
  }
  // Somebody confirms a proposal by giving it a kind of work, so its "scout_undecided" turns into
  // "spraying" in `spans`.
  const confirm = async (id: string) => {
    await person.call('Kelmora_Activities_ChangeActivityType', { id, activityType: 'spraying' })
    await allMeasured()
  }
  const archive = async (id: string, returnFromArchive = false) =>
    person.call('Kelmora_Activities_ArchiveActivity', { id, returnFromArchive })
  // Archived records are left out, so an expected list holds what still stands. The tests count on
  // the earliest beginning coming first, both in these lists and in `works()[0]`.
  const works = () => worksOf(person).filter(({ archived }) => !archived)
  const minute = (date: Date) => Math.round((date.getTime() - begun) / MINUTE)
  const spans = () => works().map(each => `${each.activity_type} ${minute(each.from_date)}-${minute(each.to_date)}`)
  return { person, field, drive, at, tell, change, confirm, archive, works, spans }
}

// `confirmed` and `typed` name records by their place in the list after the first telling. With
// 0-12 and 40-60 both confirmed, the late minutes 12-40 go to the first, which grows until the
// second begins. A typed end stops that growth: told 0-20 and typed 25, the record takes the
// minutes up to 25 and a proposal gets 25-60. In the last row the records may overlap, because the
// machine's own times, 0-15 and 40-60, don't.
test.each<
  [
    string,
    {
      told: string
      confirmed: number[]
      typed?: [record: number, end: 'from_date' | 'to_date', minute: number]
      late: string
    },
    string[],
  ]
>([
  ['the end of confirmed work', { told: '0-20', confirmed: [0], late: '20-60' }, ['spraying 0-60']],
  ['its beginning', { told: '30-60', confirmed: [0], late: '0-30' }, ['spraying 0-60']],
  [
    'what joins confirmed work and a proposal',
    { told: '0-12 40-60', confirmed: [0], late: '12-40' },
    ['spraying 0-60'],
  ],
  [
    'what joins a proposal and confirmed work',
    { told: '0-12 40-60', confirmed: [1], late: '12-40' },
    ['spraying 0-60'],
  ],
  [
    'what joins two confirmed works',
    { told: '0-12 40-60', confirmed: [0, 1], late: '12-40' },
    ['spraying 0-40', 'spraying 40-60'],
  ],
  [
    'what was worked after the end that somebody has typed',
    { told: '0-20', confirmed: [0], typed: [0, 'to_date', 25], late: '20-60' },
    ['spraying 0-25', 'scout_undecided 25-60'],
  ],
  [
    'what was worked before the beginning that somebody has typed',
    { told: '30-60', confirmed: [0], typed: [0, 'from_date', 25], late: '0-30' },
    ['scout_undecided 0-25', 'spraying 25-60'],
  ],
  [
    'the end of other work, in whose time somebody has typed a beginning',
    { told: '0-12 40-60', confirmed: [1], typed: [1, 'from_date', 5], late: '12-15' },
    ['scout_undecided 0-15', 'spraying 5-60'],
  ],
])('each minute of a work stands in one record, when it arrives late: %s', async (_, given, expected) => {
  const { at, tell, change, confirm, works, spans } = await atWork()
  await tell(given.told)
  // Read once, before anything is changed, so the indexes go on meaning the same records even when
  // a typed beginning moves one to an earlier minute.
  const known = works()
  for (const i of given.confirmed) await confirm(known[i]!._id)
  const [record = 0, end = 'to_date', minute = 0] = given.typed ?? []
  if (given.typed) await change(known[record]!._id, { [end]: new Date(at(minute)) })
  await tell(given.late)
  expect(spans()).toEqual(expected)
  const sum = (of: (record: Activity) => number | undefined) => works().reduce((all, each) => all + (of(each) ?? 0), 0)
  // The metres must be shared out with none lost and none counted twice. Told 0-12 40-60 and late
  // 12-15 make 12 + 20 + 3 = 35 minutes, so the distances have to add up to 35/60 of the way, give
  // or take 0.05.
  const minutes = `${given.told} ${given.late}`.split(' ').map(span => span.split('-').map(Number))
  const driven = minutes.reduce((all, [from = 0, to = 0]) => all + to - from, 0)
  expect(sum(record => record.distance) / work.length).toBeCloseTo(driven / 60, 1)
})

// A row gives the minute at which his own entry ends, the spans told one after another, the
// expected list and a span that comes last. After an end at 20 the rest is 40 minutes and is
// proposed; after one at 45 it is 15 minutes and isn't.
test.each<[string, number, string[], string[], string?]>([
  [
    'told while it goes on',
    20,
    ['0-10', '10-20', '20-30', '30-40', '40-50', '50-60'],
    ['spraying 0-20', 'scout_undecided 20-60'],
  ],
  ['told when it is over', 20, ['0-60'], ['spraying 0-20', 'scout_undecided 20-60']],
  ['of which he has written most', 45, ['0-20', '20-40', '40-60'], ['spraying 0-45']],
  ['of which a part is told late', 60, ['0-20', '30-60'], ['spraying 0-60'], '20-30'],
])(
  'somebody has written work down himself, and only a long rest is proposed: %s',
  async (_, end, told, expected, late = '') => {
    const { person, field, at, tell, works, spans } = await atWork()
    const machine_id = Machines.findOne({ user_id: person.userId })!._id
    await person.call('Kelmora_Activities_SubmitActivity', {
      activity_type: 'spraying',
      machine_id,
      land_areas: [{ land_area_id: field, covered_area: 1 }],
      from_date: new Date(at(0)),
      to_date: new Date(at(end)),
    })
    // The look is taken at the end of the span just told, so the machine still seems to be at work
    // then.
    for (const span of told) await tell(span, Number(span.split('-')[1]))
    // by then nothing of it is open any more
    await tell('', 840)
    await tell(late, 841)
    expect(spans()).toEqual(expected)
    expect(works()[0]!.covered_area).toBe(1)
    // The sum has to be the whole way, also where 45-60 isn't proposed: those metres then count in
    // his own record, although it ends at 45.
    const metres = works().reduce((sum, { distance = 0 }) => sum + distance, 0)
    expect(metres / work.length).toBeCloseTo(1, 1)
  },
)

test.each([
  ['again', '20-30', 0],
  ['late, which fills a short gap', '30-30.1', 0],
  ['late, before the work', '0-1', -80],
])('confirmed work keeps its hectares and litres, also past an end that was typed: told %s', async (_, late, away) => {
  const { person, drive, at, tell, change, confirm, works } = await atWork()
  const { _id: machine } = Machines.findOne({ user_id: person.userId })!
  const norm = { activity_type: 'spraying', consumption: 5 }
  Machines.update(machine, { $set: { fuel_cons: [{ ...norm, aggregation_width: 3 }] } })
  await tell('0-30 30.2-60')
  const { _id } = works()[0]!
  await confirm(_id)
  const figures = () => {
    const work = Activities.findOne(_id)!
    return [work.covered_area, Fuel.getFuelConsumedFromActivity(work)]
  }
  // Taken before the end is typed and the implement changes. NaN is close to no number, so missing
  // figures fail the test instead of passing unnoticed.
  const [hectares = NaN, litres = NaN] = figures()
  await change(_id, { to_date: new Date(at(40)) })
  // by now the farm has a wider implement
  Machines.update(machine, { $set: { fuel_cons: [{ ...norm, aggregation_width: 6 }] } })
  // A row with `away` doesn't drive its `late` span but one second of road, 80 minutes before the
  // work. The 30-30.1 of the row before it fills 6 of the 12 seconds that the first telling left
  // open.
  if (away) drive(road, at(away), at(away) + 1000)
  else await tell(late)
  await tell('', 160)
  // The end typed at 40 must not cut the hectares down to the minutes before it, nor may the width
  // of 6 in place of 3 raise them.
  expect(figures()).toEqual([expect.closeTo(hectares, 1), expect.closeTo(litres, 0)])
})

test.each([
  ['as it is', ''],
  ['once its last minutes have come', '50-60'],
])('a proposal has the hectares of the implement that was entered in the evening, confirmed %s', async (_, late) => {
  const { person, tell, confirm, works } = await atWork()
  await tell(late ? '0-50' : '0-60')
  const sprayer = { name: 'Postřikovač', activity_type: 'spraying', width: 12 }
  // The implement is for the same kind of work that `confirm` sets, so it fits the record once
  // that is confirmed.
  const default_implement_id = await person.call<string>('Orvana_MImplements_Submit', sprayer)
  Machines.update({ user_id: person.userId }, { $set: { default_implement_id } })
  await tell(late)
  const [{ _id, covered_area } = { _id: '' }] = works()
  // Without late minutes nothing new has been told since the implement was entered, so the smaller
  // figure still stands until the confirmation. With them the proposal may have been measured anew
  // already, so nothing is checked here.
  if (!late) expect(covered_area).toBeLessThan(3)
  await confirm(_id)
  expect(works()[0]!.covered_area).toBe(4.8)
})

test('what is told again changes nothing, though the farmer has another pause in mind by now', async () => {
  const { person, drive, at, tell, spans } = await atWork()
  await tell('0-20 45-60')
  // The two spans lie 25 minutes apart. However the new break would judge that gap, the proposals
  // that are already written must stay two.
  Machines.update(Machines.findOne({ user_id: person.userId })!._id, { $set: { new_activity_break_time: 3600 } })
  await tell('0-20 45-60')
  // a place that came during the last look was read then, and is news only now
  drive(work, at(60) - 10_000, at(60), undefined, undefined, [at(0), at(60.1)])
  await tell('')
  expect(spans()).toEqual(['scout_undecided 0-20', 'scout_undecided 45-60'])
})

test('work that could not be written down is written at the next look', async () => {
  const { tell, works, spans } = await atWork()
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
  // This list of hooks is shared by the whole file. The failing one is taken out before the first
  // check, so a check that fails can't leave it behind for the tests that follow.
  const { insert } = Activities.before
  insert.push(() => {
    throw new Error('The disk is full')
  })
  await tell('0-20')
  insert.pop()
  expect(works()).toEqual([])
  expect(complaint).toHaveBeenCalledOnce()
  complaint.mockRestore()
  // No new position comes with this look, so the work that failed must have been remembered as
  // still to be written.
  await tell('')
  expect(spans()).toEqual(['scout_undecided 0-20'])
})

test('what merged records leave out is proposed by itself', async () => {
  const { person, tell, confirm, works, spans } = await atWork()
  await tell('0-12 34-46')
  const ids = works().map(({ _id }) => _id)
  for (const id of ids) await confirm(id)
  await person.call('Kelmora_Activities_MergeActivities', { ids })
  await tell('12-34 46-60')
  // The merged record spans 0-46 but stands for the tracks of 0-12 and 34-46. The gap is therefore
  // proposed inside its time, and 46-60 beside it, since a merged record doesn't grow.
  expect(spans()).toEqual(['spraying 0-46', 'scout_undecided 12-34', 'scout_undecided 46-60'])
})

test.each([
  ['the first', 0, 'scout_undecided 20-60'],
  ['the second', 1, 'scout_undecided 0-45'],
])('of two proposals %s is thrown away: what joins them goes to the other', async (_, which, left) => {
  const { tell, archive, works, spans } = await atWork()
  await tell('0-20 45-60')
  // The archived one takes nothing of the 25 minutes between, and its own time isn't proposed
  // again: without the first, the second grows back from 45 to 20, but not to 0.
  await archive(works()[which]!._id)
  await tell('20-45')
  expect(spans()).toEqual([left])
})

test.each([
  ['a proposal', false],
  ['confirmed work', true],
])('%s that was thrown away while the machine worked is whole when it is taken back', async (_, isConfirmed) => {
  const { tell, confirm, archive, works, spans } = await atWork()
  await tell('0-20', 20)
  const { _id, covered_area } = works()[0]!
  if (isConfirmed) await confirm(_id)
  await archive(_id)
  // Though `works` hides it now, the archived record goes on following the track, and no second
  // proposal may arise beside it. Otherwise it would come back with 20 minutes instead of 60.
  await tell('20-40', 40)
  await tell('40-60')
  expect(works()).toEqual([])
  await archive(_id, true)
  expect(spans()).toEqual([expect.stringMatching(/ 0-60$/)])
  expect(works()[0]).toMatchObject({ _id, closed: expect.any(Date) as Date })
  // Measured first after 20 minutes and now after 60, so the hectares must have tripled.
  expect(works()[0]!.covered_area! / covered_area!).toBeCloseTo(3, 1)
})

test('what a machine does after somebody has deleted its work is proposed anew, once it is worth it', async () => {
  const { person, tell, works, spans } = await atWork()
  const remove = () => person.call('Kelmora_Activities_RemoveActivity', { id: works()[0]!._id })
  await tell('0-18', 18)
  await remove()
  // Each span starts at 18 again and repeats known minutes. Four minutes after the deleted work
  // are not yet worth a proposal, 17 are.
  for (const [minute, expected] of [
    [22, []],
    [35, ['scout_undecided 18-35']],
    [60, ['scout_undecided 18-60']],
  ] as const) {
    await tell(`18-${minute}`, minute)
    expect(spans()).toEqual(expected)
  }
  await remove()
  // The two deletions cover the hour together, 18 and 42 minutes. `isThrownAway` adds up such
  // overlaps and compares them with half of the work, here 30 minutes.
  await tell('0-60')
  expect(spans()).toEqual([])
})

// What is typed may be a function, because the minutes of a farm are known only once `atWork` has
// made it.
test.each<[string, object | ((at: (minute: number) => number) => object), string[]]>([
  ['stays the ride home', { note: 'Pro osivo' }, ['scout_undecided 0-30', 'transport 30-36']],
  [
    'stays on the field, if that is when somebody says that it was',
    at => ({ to_date: new Date(at(29)) }),
    ['scout_undecided 0-25', 'transport 25-29', 'transport 30-36'],
  ],
])('a ride, of which a part turns out to be work, %s', async (_, torso, expected) => {
  const { drive, at, tell, change, works, spans } = await atWork()
  // Five minutes on the field and six on the road are told as one ride at first. When 0-25
  // arrives, the field minutes turn into work and the ride shrinks to 30-36, unless a typed end
  // holds it on the field.
  drive(road, at(30), at(36))
  await tell('25-30')
  await change(works()[0]!._id, typeof torso === 'function' ? torso(at) : torso)
  await tell('0-25')
  expect(spans()).toEqual(expected)
})

test('rides there and home, on which somebody has written, leave the work between them to a proposal', async () => {
  const { drive, at, tell, change, works, spans } = await atWork()
  drive(road, at(0), at(5))
  drive(road, at(25), at(30))
  // Four minutes on the field at either side still pass for parts of the rides. The notes keep
  // both rides, yet these minutes must go over to the work once 9-21 joins them.
  await tell('5-9 21-25')
  for (const { _id } of works()) await change(_id, { note: 'Pro osivo' })
  await tell('9-21')
  expect(spans()).toEqual(['transport 0-5', 'scout_undecided 5-25', 'transport 25-30'])
})

test.each([
  ['a proposal', work, false],
  ['confirmed work', work, true],
  ['a ride', road, false],
])('what somebody has typed into %s stays, and the rest goes on following the track', async (_, way, isConfirmed) => {
  const { person, tell, change, confirm, works, spans } = await atWork(way)
  // a ride is written down once it is over
  await tell('0-20', way === road ? undefined : 20)
  const { _id } = works()[0]!
  if (isConfirmed) await confirm(_id)
  // These values differ from what the track has told last, so `followed` leaves them out, while
  // the untouched end moves on from 20 to 60.
  const typed = { distance: 77_000, driver_id: person.userId, note: 'Pozor na studnu' }
  await change(_id, typed)
  await tell('20-40', 40)
  await tell('40-60')
  expect(spans()).toEqual([expect.stringMatching(/ 0-60$/)])
  expect(works()[0]).toMatchObject({ _id, ...typed })
})

test('a ride that somebody has written on stays one, when the rest turns out to be work', async () => {
  const { tell, change, works, spans } = await atWork()
  await tell('0-4')
  await change(works()[0]!._id, { note: 'Pro osivo' })
  await tell('4-60')
  expect(spans()).toEqual(['transport 0-4', 'scout_undecided 4-60'])
  expect(works()[0]).toMatchObject({ note: 'Pro osivo', fuel: { consumed: 30 }, to_location: { name: 'Za humny' } })
})

test('an end that somebody has typed while the machine works holds, also when the track reaches that very moment', async () => {
  const { at, tell, change, spans, works } = await atWork()
  await tell('0-15', 15)
  await change(works()[0]!._id, { to_date: new Date(at(20)) })
  // The look at 20 finds the track ending exactly at the typed moment. That must not count as the
  // track's own word and carry the end further; what follows begins a proposal at 20.
  for (let minute = 15; minute < 60; minute += 5) await tell(`${minute}-${minute + 5}`, minute + 5)
  expect(spans()).toEqual(['scout_undecided 0-20', 'scout_undecided 20-60'])
})

test('a proposal that nobody keeps any more is taken over by the confirmed work beside it', async () => {
  const { tell, change, confirm, works, spans } = await atWork()
  await tell('0-20 40-60')
  const [first, second] = works()
  await confirm(second!._id)
  await change(first!._id, { note: 'souvrať' })
  await tell('20-40')
  // `isUntouched` takes an empty note for none, so the first record is a mere proposal again, and
  // the next look gives its minutes to the confirmed one without any new position.
  await change(first!._id, { note: '' })
  await tell('', 200)
  expect(spans()).toEqual(['spraying 0-60'])
})

test('work that was confirmed too early gets the field beside, and the visits once a gap is filled', async () => {
  const { person, field, drive, at, tell, confirm, works } = await atWork()
  const beside = asUser(person.userId, () =>
    Fields.insert({ name: 'Vedle', polygon: eastOf(polygon), size: 4.8, valid_from: new Date(2020, 0, 1) }),
  )
  await tell('0-20 30-60', 60)
  const { _id, land_areas } = works()[0]!
  // The ten minutes missing between 20 and 30 make two visits of one.
  expect(land_areas).toMatchObject([{ land_area_id: field, visits: 2 }])
  await confirm(_id)
  drive(fieldWay(eastOf(polygon), 24), at(60), at(75))
  await tell('20-30', 75)
  drive(sprayed, at(75), at(90))
  await tell('')
  const [whole, ...others] = works()
  expect(others).toEqual([])
  expect(whole!.land_areas).toMatchObject([
    { land_area_id: field, visits: 2 },
    { land_area_id: beside, visits: 1, covered_area: expect.any(Number) as number },
  ])
})
