/*
 * Tests how a plan for four fields splits when people carry out parts of it, often from a copy
 * that is out of date by then. Before each test the activities are emptied and a fresh plan is
 * saved in the shared variable plan. The tests then send changes through finish and change, which
 * pass along the record as the sender had opened it, so the same plan can be sent again after
 * others have altered it. The outcome is mostly read back as a short text of which fields are done
 * and which are planned.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import '../../fields/server/index.ts'
import '../../machines/server/index.ts'
import '../../stores/server/index.ts'
import { addTexts, type Failure, idFrom, only } from '../../platform/data.ts'
import { asUser, transact } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Activities, type Activity, type ActivityDraft } from '../data/activities.ts'
import type { SavedWork } from '../data/dividedWork.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/**
 * Destructured from an empty array, so all four are undefined until beforeAll has run. That is why
 * the tests write jana! and why tables wrap clients in functions.
 */
let [jana, tomas, eva, petr]: Client[] = []
beforeAll(async () => {
  addTexts('cs', texts)
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // The others must join the company of the first person, or they would not share her plan.
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  const roles = ['companyUser', 'activities.view', 'activities.owner.view', 'activities.owner.edit']
  tomas = await server.person('tomas@farma.cz', { companyId, roles: { [companyId]: roles } })
  eva = await server.person('eva@farma.cz', { companyId, roles: { [companyId]: roles } })
  // This person goes without the owner.view role and so sees the works of colleagues too, which a
  // later row about somebody taken off a plan depends on.
  const seesAll = roles.filter(role => role !== 'activities.owner.view')
  petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: seesAll } })
})
afterAll(() => server.close())

/**
 * Months count from zero, so 4 is May: day(4, 8) is 4 May 2026 at eight, local time.
 */
const day = (date: number, hour = 0) => new Date(2026, 4, date, hour)
/**
 * Each letter is the id of a field: on('ab') gives two land areas of 2 hectares, and the plan on
 * 'abcd' covers 8.
 */
const on = (fields: string, covered_area = 2) => [...fields].map(land_area_id => ({ land_area_id, covered_area }))
const submit = (who: Client, work: object) => who.call<SavedWork>('Kelmora_Activities_SubmitActivity', work)

const LATER = { done: false, from_date: day(6), to_date: day(6), deadline: day(7) }
/**
 * The second input of the plan with 140 in place of 100, for the rows that change or add an input.
 */
const LEDEK = { input_type: 'fertilizer', input_name: 'Ledek', dose: 140, dose_unit: 'kg/ha', store_item_id: '-1' }
let plan: Activity
beforeEach(async () => {
  Activities.remove({})
  // The numbers divide evenly by four fields: one field bears 100 of the price and 200 of the 800
  // kg. The 100 kg/ha and the 8 l/ha are rates and stay the same however the land is divided.
  plan = await submit(jana!, {
    activity_type: 'fertilizing',
    done: false,
    from_date: day(4),
    to_date: day(4),
    deadline: day(5),
    assignees: [jana, tomas, eva].map(who => who!.userId),
    land_areas: on('abcd'),
    note: 'od lesa',
    price: 400,
    fuel: { consumed: 8, unit: 'l/ha' },
    inputs: [
      { input_type: 'fertilizer', input_name: 'Močovina', dose: 800, dose_unit: 'kg', store_item_id: '-1' },
      { input_type: 'fertilizer', input_name: 'Ledek', dose: 100, dose_unit: 'kg/ha', store_item_id: '-1' },
    ],
  })
})

/** As a form sends it that somebody had opened when the record was like this. */
const change = (who: Client, opened: Activity, changes: ActivityDraft) =>
  submit(who, { _id: opened._id, ...changes, before: only(opened, Object.keys(changes)), opened })
/**
 * The fields given are those that were done, and whatever the opened plan has beyond them is left
 * out. Values in more come last and so win over the hours set here.
 */
const finish = (who: Client, opened: Activity, fields: string, more: ActivityDraft = {}) =>
  change(who, opened, { done: true, from_date: day(4, 8), to_date: day(4, 9), land_areas: on(fields), ...more })
/** "ab done, cd planned" */
const told = () =>
  Activities.find({ archived: null })
    .map(({ land_areas, done }) => {
      // Letters are sorted within a work and the works among themselves, so the text does not
      // depend on the order in which records were stored.
      const fields = land_areas!.map(area => area.land_area_id).sort()
      return `${fields.join('')} ${done ? 'done' : 'planned'}`
    })
    .sort()
    .join(', ')
/**
 * Reads the database anew at each call. It suits states with a single planned record; with none
 * left it gives undefined in spite of the exclamation mark.
 */
const rest = () => Activities.findOne({ archived: null, done: false })!
/**
 * The set drops a reason that merely repeats the error, and the filter drops a missing one, so the
 * tables can compare the beginning of a single text.
 */
const refusal = (failure: Failure) => [...new Set([failure.error, failure.reason])].filter(Boolean).join(' ')

test('what somebody leaves out of a plan that he has carried out stays planned as it was', async () => {
  await finish(tomas!, plan, 'a', { note: 'mokro' })
  expect(told()).toBe('a done, bcd planned')
  const { from_date, to_date, deadline, assignees, note, fuel } = plan
  // Three of four fields are left, so the price is 300 of 400, the land 6 of 8 hectares and the
  // first dose 600 of 800 kg. The dose per hectare is not divided.
  expect(rest()).toMatchObject({ from_date, to_date, deadline, assignees, note, fuel, planned: true, price: 300 })
  expect(rest()).toMatchObject({ covered_area: 6, inputs: [{ dose: 600 }, { dose: 100 }] })
  // The record that was opened keeps its id and becomes the done part; what is left lives in
  // another record.
  expect(Activities.findOne(plan._id)).toMatchObject({ price: 100, inputs: [{ dose: 200 }, { dose: 100 }] })
  expect(rest().driver_id).toBeUndefined()
})

test('what was planned for all its land is done once, whoever had opened the plan', async () => {
  await finish(tomas!, plan, 'a')
  await change(jana!, rest(), { land_areas: on('bcde') })
  // The id in plan now belongs to the done work on a, yet b and c have to be taken out of the
  // rest. They get two shares of 200, which makes 400, although e has joined the rest since.
  await finish(eva!, plan, 'bc')
  const doses = Activities.find({ done: true }).map(({ inputs }) => inputs!.map(({ dose }) => dose))
  // Sorting arrays without a comparison goes by their text, here "200,100" before "400,100".
  expect(doses.sort()).toEqual([
    [200, 100],
    [400, 100],
  ])
  // whoever has used up all of it on his part says so
  await finish(eva!, rest(), 'd', { inputs: plan.inputs! })
  // A dose that is typed along with the finished fields is taken as it stands: the full 800 lands
  // on d alone and is not divided by the fields of the plan.
  expect(Activities.findOne({ 'inputs.dose': 800 })).toMatchObject({ done: true, land_areas: on('d') })
})

test.each([0, 1, 2])(
  'the parts of a plan have the dose, the store and the price that the office alone has told, after %d of them were done',
  async after => {
    const [urea, ledek] = plan.inputs!
    // The dose is emptied first, so that those who finish parts have opened a plan without it and
    // cannot send it themselves.
    await change(jana!, plan, { inputs: [{ ...urea!, dose: null as never }, ledek!] })
    plan = rest()
    const inputs = [urea!, ledek!].map(input => ({ ...input, store_item_id: '0' }))
    const told = [() => finish(tomas!, plan, 'a'), () => finish(eva!, plan, 'bcd')]
    // The office speaks before both parts with 0, between them with 1 and after both with 2. The
    // outcome has to be the same each time.
    told.splice(after, 0, () => change(jana!, plan, { inputs, price: 800 }))
    for (const tell of told) await tell()
    const works = Activities.find({ done: true }).fetch()
    // Of the new price of 800 one field bears 200 and three bear 600. The 800 kg fall apart in the
    // same way, and each of the four inputs must also have its movement in the store.
    expect(works.map(({ price }) => price).sort()).toEqual([200, 600])
    const used = works.flatMap(({ inputs }) => inputs!).map(({ dose, item_move_id }) => `${dose} ${!!item_move_id}`)
    expect(used.sort()).toEqual(['100 true', '100 true', '200 true', '600 true'])
  },
)

test('what the office changes in a plan while others carry out a part of it holds for the rest alone', async () => {
  const [, ledek] = plan.inputs!
  const inputs = [{ ...plan.inputs![0]!, dose: 1200 }, ledek!]
  const term = { done: false, from_date: day(6), to_date: day(6), deadline: day(7) }
  await finish(tomas!, plan, 'a')
  await change(jana!, plan, { ...term, inputs })
  expect(told()).toBe('a done, bcd planned')
  // The office typed 1200 for all four fields it had open, so three of them get 900. The done part
  // keeps its 200 and its own hours.
  expect(rest()).toMatchObject({ ...term, inputs: [{ dose: 900 }, { dose: 100 }] })
  expect(Activities.findOne(plan._id)).toMatchObject({ from_date: day(4, 8), inputs: [{ dose: 200 }, { dose: 100 }] })
  await finish(tomas!, rest(), 'bcd')
  // Nothing is planned any more, so new days for the plan have nothing to apply to. The call
  // passes without an error and does not turn finished work back into a plan.
  await change(jana!, plan, { done: false, from_date: day(8), to_date: day(8) })
  expect(told()).toBe('a done, bcd done')
})

test('who has done a part of a plan did it without the water that the office has added to the plan since', async () => {
  await change(jana!, plan, { water: { amount: 300, unit: 'l/ha' } })
  // This sends the plan as it was opened before the water came, and the done part follows that
  // copy while the rest keeps the addition.
  await finish(tomas!, plan, 'a')
  expect(Activities.findOne(plan._id)!.water).toBeUndefined()
  expect(rest().water).toMatchObject({ amount: 300 })
})

/**
 * Blanking these three on both sides of the comparison leaves them unchecked: a change of price or
 * note may reach the record, while any other difference fails the test.
 */
const workOfColleague = () => ({ ...Activities.findOne(plan._id), last_update: null, note: null, price: null })
// The last two columns tell what is expected after field a was done and after all four were. A
// text is compared with told(), an object with the rest, and undefined means that the rest must
// hold just what was typed. A price of 800 for the whole plan, for example, leaves 600 for b, c
// and d. The changes are functions because the plan is made anew in each round.
test.each<[string, change: () => ActivityDraft, ofRest: string | object | undefined, ofAll: string]>([
  ['a field', () => ({ land_areas: on('abcde') }), 'a done, bcde planned', 'abcd done, e planned'],
  ['a field and a day', () => ({ ...LATER, land_areas: on('abcde') }), 'a done, bcde planned', 'abcd done, e planned'],
  ['one field less', () => ({ land_areas: on('abd') }), 'a done, bd planned', 'refused'],
  ['other hectares', () => ({ land_areas: on('abcd', 1) }), { covered_area: 3 }, 'refused'],
  ['a dose', () => ({ inputs: [plan.inputs![0]!, LEDEK] }), { inputs: [{ dose: 600 }, { dose: 140 }] }, 'refused'],
  ['a product', () => ({ inputs: [...plan.inputs!, LEDEK] }), { inputs: [{}, {}, { dose: 140 }] }, 'refused'],
  ['another kind', () => ({ activity_type: 'tilling', inputs: [] }), undefined, 'refused'],
  ['a machine', () => ({ machine_id: 'zetor' }), undefined, 'refused'],
  ['a driver', () => ({ driver_id: petr!.userId! }), undefined, 'refused'],
  ['a helper', () => ({ coworkers: [petr!.userId!] }), undefined, 'refused'],
  ['diesel', () => ({ fuel: { consumed: 12, unit: 'l/ha' } }), undefined, 'refused'],
  ['a price', () => ({ price: 800 }), { price: 600 }, 'abcd done'],
  ['another day', () => LATER, undefined, 'abcd done'],
  ['a note', () => ({ note: 'až po dešti' }), undefined, 'abcd done'],
])('whoever gives a plan %s says nothing of what a colleague has done by then', async (_, typed, ofRest, ofAll) => {
  for (const [fields, wanted] of [
    ['a', ofRest],
    ['abcd', ofAll],
  ] as const) {
    Activities.remove({})
    // Saved without its id, the plan becomes a new record, so the second round does not meet what
    // the first one has left behind.
    const { _id: __, ...blank } = plan
    plan = await submit(jana!, blank)
    await finish(tomas!, plan, fields)
    const work = workOfColleague()
    const changes = typed()
    // who sees his own works alone would else be taken for a helper
    const failure = await change(fields === 'a' ? jana! : eva!, plan, changes).then(() => undefined, refusal)
    expect(workOfColleague()).toEqual(work)
    // The refusal has to name who did the work and what was used as it was done, so 100 kg/ha and
    // not the 140 that may have been typed.
    if (wanted === 'refused') expect(failure).toMatch(/^activity.carried_out .*tomas.*Ledek 100 kg\/ha/)
    else expect(failure).toBeUndefined()
    // After a refusal the work stays done on all four fields and no rest may have come into being.
    if (typeof wanted === 'string') expect(told()).toBe(wanted === 'refused' ? 'abcd done' : wanted)
    else expect(rest()).toMatchObject(wanted ?? changes)
  }
})

// These methods change a record without going through SubmitActivity. In each row before says
// done: false, which shows that the caller still had a plan in front of him.
test.each<[where: string, method: string, (id: string) => object]>([
  [
    'the card',
    'ChangeActivityType',
    id => ({ id, activityType: 'tilling', before: { activity_type: 'fertilizing', done: false } }),
  ],
  [
    'the table',
    'SubmitFuel',
    _id => ({ _id, consumed: 9, unit: 'l', before: { consumed: 8, unit: 'l/ha', done: false } }),
  ],
  [
    'several at once',
    'UpdateActivity',
    id => ({ id, torso: { machine_id: 'zetor' }, before: { machine_id: null, done: false } }),
  ],
])('nor does whoever changes it in %s', async (_, method, change) => {
  await finish(tomas!, plan, 'abcd')
  const work = Activities.findOne(plan._id)
  const changing = jana!.call(`Kelmora_Activities_${method}`, change(plan._id))
  await expect(changing).rejects.toMatchObject({ error: 'activity.carried_out' })
  // The whole record is compared, so a refusal that had already written something would be
  // noticed.
  expect(Activities.findOne(plan._id)).toEqual(work)
})

// The columns are the case, its steps, the text from told() and, where the last step is refused,
// how the refusal begins.
test.each<[string, () => Promise<unknown>, string, string?]>([
  ['all of it is done', () => finish(tomas!, plan, 'abcd'), 'abcd done'],
  ['nobody says that it is done', () => change(jana!, plan, { land_areas: on('ab') }), 'ab planned'],
  ['another field was done beside it', () => finish(tomas!, plan, 'abe'), 'abe done, cd planned'],
  [
    'a colleague who had no signal takes one more out of it',
    async () => {
      await finish(tomas!, plan, 'a')
      // Compared with the opened 'abcd' only b is missing, so b alone leaves the rest. That a is
      // still in the list does not make it planned again.
      await change(jana!, plan, { land_areas: on('acd') })
    },
    'a done, cd planned',
  ],
  [
    'a colleague who had no signal takes all the others out of it',
    async () => {
      await finish(tomas!, plan, 'a')
      await change(jana!, plan, { land_areas: on('a') })
    },
    'a done',
  ],
  [
    'a colleague who had no signal takes out what is done',
    async () => {
      await finish(tomas!, plan, 'a')
      // Here the field left out is the one already done, and taking it out would deny finished
      // work, so the call is refused and both records stay.
      await change(jana!, plan, { land_areas: on('bcd') })
    },
    'a done, bcd planned',
    'activity.carried_out Práce už je hotová',
  ],
  [
    'a colleague has taken a field out of it meanwhile',
    async () => {
      await change(jana!, plan, { land_areas: on('abc') })
      await finish(tomas!, plan, 'ab')
    },
    'ab done, c planned',
  ],
  [
    'the office has added one meanwhile',
    async () => {
      await change(jana!, plan, { land_areas: on('abcde') })
      await finish(tomas!, plan, 'ab')
    },
    'ab done, cde planned',
  ],
  [
    'the office has divided a field meanwhile that is done',
    async () => {
      // x and y name a as their former field. That link lets a later report on the whole of a
      // settle both parts, so neither of them stays planned.
      const part = { previous_field_id: 'a', valid_from: day(4) }
      asUser(jana!.userId, () => ['x', 'y'].forEach(_id => Fields.insert({ ...part, _id })))
      await change(jana!, plan, { land_areas: on('xybcd') })
      await finish(tomas!, plan, 'b')
      await finish(eva!, plan, 'ac')
    },
    'ac done, b done, d planned',
  ],
  [
    'one of its fields has been divided meanwhile, and he saw it whole',
    async () => {
      // each is rounded for itself
      const halves = [...'xy'].map(land_area_id => ({ land_area_id, covered_area: 0.99 }))
      const land_areas = [...halves, ...on('bcd')]
      // The record itself keeps which land stood there before and since. The halves add up to 1.98
      // and not to the 2 of the whole field, and this difference must leave no remainder planned.
      const former_land = { before: on('a'), since: land_areas }
      asUser(jana!.userId, () => Activities.direct.update(plan._id, { $set: { land_areas, former_land } }))
      await change(tomas!, plan, { done: true, from_date: day(4, 8), to_date: day(4, 9) })
    },
    'bcdxy done',
  ],
  [
    'the office has joined a field meanwhile with one that was not planned',
    async () => {
      asUser(jana!.userId, () => {
        Fields.insert({ _id: 'j', valid_from: day(4) })
        // The text is walked letter by letter, so the fields d and o both end on 4 May and go into
        // j.
        for (const _id of 'do') Fields.insert({ _id, valid_from: day(1), valid_to: day(4), joined_into: 'j' })
      })
      // The joined field counts with the 2 hectares of d, as o was never in the plan. Reporting d
      // as done must then leave no j behind.
      const joined = { land_area_id: 'j', covered_area: 2, joined: on('d') }
      await change(jana!, plan, { land_areas: [...on('abc'), joined] })
      await finish(tomas!, Activities.findOne(plan._id)!, 'abcd')
    },
    'abcd done',
  ],
  [
    'the office has put its fields right in what somebody had done',
    async () => {
      await finish(tomas!, plan, 'ab')
      // Here the done record is opened, not the plan: c is added to finished work and has to
      // vanish from the rest, which keeps d.
      await change(jana!, Activities.findOne(plan._id)!, { land_areas: on('abc') })
    },
    'abc done, d planned',
  ],
  [
    'all of it turns out to be done',
    async () => {
      await finish(tomas!, plan, 'ab')
      await change(jana!, Activities.findOne(plan._id)!, { land_areas: on('abcd') })
    },
    'abcd done',
  ],
  [
    'it is taken back',
    async () => {
      // The answer to a partial finish carries the rest beside the record. It is taken off, since
      // what goes back as opened should be the record alone.
      const { rest: _, ...finished } = await finish(tomas!, plan, 'ab')
      await change(tomas!, finished, { done: false, from_date: day(4), to_date: day(4) })
    },
    'ab planned, cd planned',
  ],
  [
    'the rest is finished bit by bit',
    async () => {
      await finish(tomas!, plan, 'ab')
      // rest() is asked again for each step, because the planned record shrinks from 'cd' to 'c'
      // in between.
      await finish(eva!, rest(), 'd')
      await finish(eva!, rest(), 'c')
    },
    'ab done, c done, d done',
  ],
])('a plan keeps what is still to be done of it: %s', async (_, happens, left, refused) => {
  const failure = await happens().then(() => undefined, refusal)
  expect([told(), failure?.slice(0, refused?.length)]).toEqual([left, refused])
})

// The first function is what reached the server earlier; then the late phone reports the listed
// fields from the untouched plan. A refusal holds for the whole report: with 'bc' the field c
// stays planned, although only b was done already.
test.each<[string, () => Promise<unknown>, fields: string, string, string?]>([
  ['has done the rest', () => finish(tomas!, plan, 'ab'), 'cd', 'ab done, cd done'],
  ['has done a part of the rest', () => finish(tomas!, plan, 'ab'), 'd', 'ab done, c planned, d done'],
  ['has done the same', () => finish(tomas!, plan, 'ab'), 'ab', 'ab done, cd planned', 'common.changedMeanwhile'],
  [
    'has done a field once more',
    () => finish(tomas!, plan, 'ab'),
    'bc',
    'ab done, cd planned',
    'activity.not_saved Na těchto polích',
  ],
  [
    'has done less than the colleague',
    () => finish(tomas!, plan, 'abcd'),
    'bc',
    'abcd done',
    'activity.not_saved activities.form.doneByOthers',
  ],
  [
    'has done the rest, and the colleague’s part is deleted',
    async () => {
      await finish(tomas!, plan, 'ab')
      // Deleting the finished part does not put a and b back into the plan.
      await jana!.call('Kelmora_Activities_RemoveActivity', { id: plan._id })
    },
    'cd',
    'cd done',
  ],
  [
    'has done the rest, which the office has given up',
    async () => {
      await finish(tomas!, plan, 'ab')
      await jana!.call('Kelmora_Activities_RemoveActivity', { id: rest()._id })
    },
    'cd',
    'ab done, cd done',
  ],
])('each field is done or planned once, though a phone comes late that %s', async (_, first, fields, left, refused) => {
  await first()
  // The note and the later end make this report differ from the colleague's, so one on the same
  // fields is no mere repetition of his.
  const failure = await finish(eva!, plan, fields, { note: 'Eva', to_date: day(4, 12) }).then(() => undefined, refusal)
  expect(told()).toBe(left)
  expect(failure?.slice(0, refused?.length)).toBe(refused)
})

test('a phone has finished a plan in two parts, and the first is refused as a colleague has done a field of it', async () => {
  await finish(tomas!, plan, 'b')
  await expect(finish(eva!, plan, 'ab')).rejects.toBeDefined()
  // the phone has made the rest itself
  const [urea, nitrate] = plan.inputs!
  // Two of four fields bear half: 200 of the price of 400 and 400 of the 800 kg, while the dose
  // per hectare stays.
  const halves = { price: 200, inputs: [{ ...urea!, dose: 400 }, nitrate!] }
  const rest = { ...plan, ...halves, _id: idFrom(plan._id, 'c'), land_areas: on('cd') } as Activity
  await change(eva!, rest, { done: true, from_date: day(4, 9), to_date: day(4, 10) })
  // After the refusal the phone sends the first part again without b. By then its second part is
  // stored, and a is still open.
  await finish(eva!, plan, 'a')
  expect(told()).toBe('a done, b done, cd done')
})

test('a phone has finished the rest of a plan that nobody knows here, and whoever has hundreds of its fields is told at once', async () => {
  const fields = Array.from({ length: 400 }, (_, i) => `pole ${i}`)
  // The id of the plan is taken off and goes into each inserted record as divided_from, so 400
  // works of one field each point to the same plan.
  const { _id: divided_from, ...part } = plan
  const on = (land_area_id: string) => ({ land_areas: [{ land_area_id, covered_area: 1 }] })
  asUser(jana!.userId, () =>
    transact(() => fields.forEach(field => Activities.direct.insert({ ...part, ...on(field), divided_from }))),
  )
  const rest = {
    ...plan,
    _id: idFrom(idFrom('unknown'), 'a'),
    land_areas: fields.flatMap(field => on(field).land_areas),
  }
  await expect(change(eva!, rest, { done: true, ...on('pole 1') })).rejects.toMatchObject({
    error: 'activity.not_saved',
  })
})

test.each<[string, () => Client, () => Promise<unknown>, fields: string, string]>([
  ['a part of it', () => tomas!, () => Promise.resolve(), 'ab', 'ab done, cd planned'],
  ['all of it', () => tomas!, () => Promise.resolve(), 'abcd', 'abcd done'],
  ['a part of it, and sees it with the colleague', () => petr!, () => Promise.resolve(), 'ab', 'ab done, cd planned'],
  [
    'a part of what the colleague has left',
    () => tomas!,
    () => finish(eva!, Activities.findOne(plan._id)!, 'a'),
    'bc',
    'a done, bc done, d planned',
  ],
])('whoever was taken off a plan without a signal and has done %s writes that down', async (...row) => {
  const [, who, meanwhile, fields, left] = row
  // Only one assignee stays, so the later report by somebody else on the plan itself is rejected,
  // whichever fields it names.
  await change(jana!, plan, { assignees: [eva!.userId!] })
  await meanwhile()
  await expect(finish(who(), plan, fields)).rejects.toBeDefined()
  // nobody asks him whether it is to count twice
  expect(await who().call('Orvana_Activities_IsDoneByOthers', plan._id, [...fields])).toBe(false)
  const { _id, ...seen } = plan
  const work = { ...seen, done: true, driver_id: who().userId!, from_date: day(4, 8), to_date: day(4, 9) }
  // The work goes in as a new record without an id, and known_as tells which plan it came from.
  // Its fields then leave what is planned, also when that is by now a rest under another id.
  await submit(who(), { ...work, land_areas: on(fields), known_as: _id })
  expect(told()).toBe(left)
})

test('two who have done the same field of a plan have a record each, and what one of them did besides is planned no more', async () => {
  const theirs = await finish(tomas!, plan, 'a')
  const { _id, ...seen } = plan
  const own = { ...seen, done: true, driver_id: eva!.userId!, from_date: day(4, 8), to_date: day(4, 12) }
  // With beside the field a may be done twice, once in each record. The field b was still planned
  // and leaves the rest, which keeps c and d.
  await submit(eva!, { ...own, land_areas: on('ab'), known_as: _id, beside: true })
  expect(told()).toBe('a done, ab done, cd planned')
  expect(Activities.findOne(_id)).toMatchObject(only(theirs, ['driver_id', 'from_date', 'to_date', 'land_areas']))
})

test('whoever says of the whole plan that it is done, and means it though a colleague has done a part, leaves nothing planned', async () => {
  await finish(tomas!, plan, 'ab')
  const ticked = { done: true, from_date: day(4, 8), to_date: day(4, 12) }
  // No fields are sent, so the report speaks for the whole plan and is refused while a and b are
  // done by somebody else. The failure is caught as a value, because its details carry the present
  // state.
  const { details } = (await change(eva!, plan, ticked).catch((failure: unknown) => failure)) as Failure
  expect(told()).toBe('ab done, cd planned')
  // Laid over the old plan, the present state makes the sender's copy up to date. Naming all four
  // fields against it is then a deliberate statement, and one done record remains.
  const seen = { ...plan, ...(details as { now: object }).now }
  await change(eva!, seen, { ...ticked, land_areas: on('abcd') })
  expect(told()).toBe('abcd done')
})
