/*
 * Checks that one day of a tractor ends up the same in the farmer's books however its reports
 * reach the server: live, late, shuffled, twice, by a wrong clock or around a restart. `tractor`
 * sets up a farm of its own and gives the tools to set the time, tell parts of the day and let
 * detection look. A scenario uses them in some order, `booksAfter` lets the remaining time pass,
 * and the result is compared as lines of text. A second table does this for a unit that reports no
 * speed.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../activities/server/index.ts'
import { Fuel } from '../../../core/data/fuel.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { asUser } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { Machines } from '../../data/machines.ts'
import { fieldWay, wayOf } from '../simulator/ways.ts'
import '../index.ts'
import * as running from './follow.ts'
import { allMeasured } from './measuring.ts'
import { recallNews, takeNews } from '../units/newReports.ts'
import { eastOf, farmOf, MINUTE, polygon, road, work, worksOf } from './testing.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())
afterEach(() => vi.useRealTimers())

/**
 * Local time, and the zero of all minutes below. HOUR counts in minutes, while this is in
 * milliseconds.
 */
const BEGUN = new Date(2026, 4, 5, 8).getTime()
const HOUR = 60
/**
 * Copied before it is reversed: `reverse` works in place and would turn `road` itself round.
 */
const home = wayOf([...road.points].reverse())
/** Minutes of the day, and where the tractor drives from one to the next. */
const DAY = [
  [0, 5, road],
  [5, 65, work],
  [65, 70, home],
  [150, 155, road],
  [155, 215, fieldWay(eastOf(polygon), 6)],
  [215, 220, home],
] as const
/**
 * The minute at which the last drive ends; it has to follow the table.
 */
const END = 220

let farms = 0
async function tractor() {
  // Only Date is faked. Timers stay real, so whatever waits for them in the server still goes on.
  vi.useFakeTimers({ toFake: ['Date'], now: BEGUN })
  const person = await server.person(`den-${++farms}@farma.cz`)
  const { _id, unit, drive, telling } = await farmOf(person, `den-${farms}`)
  asUser(person.userId, () =>
    Fields.insert({ name: 'Vedle', polygon: eastOf(polygon), size: 4.8, valid_from: new Date(2020, 0, 1) }),
  )
  const norm = { activity_type: 'spraying', consumption: 5, aggregation_width: 6 }
  Machines.update(_id, { $set: { fuel_cons: [norm] } })
  // Replaced by `restart`, which is why `look` calls through the variable and doesn't hand out the
  // function itself.
  let { detect } = running
  const at = (minute: number) => BEGUN + minute * MINUTE
  return {
    /** It is so many minutes after the tractor has set out. */
    now: (minute: number) => void vi.setSystemTime(at(minute)),
    /** The unit tells of these minutes. */
    tell(from = 0, to = END, ahead = 0) {
      // Cuts the asked minutes to each drive they touch. From 50 to 100 that is 50-65 of the work
      // and 65-70 of the way home; nothing is told for the break from 70 to 150. `ahead` moves
      // only the reported times, not the server's clock.
      for (const [begun, ended, way] of DAY)
        if (begun < to && ended > from)
          drive(way, at(Math.max(from, begun) + ahead), at(Math.min(to, ended) + ahead), undefined, unit, [
            at(begun + ahead),
            at(ended + ahead),
          ])
    },
    look: () => detect(),
    /** From now on the unit tells no speed. */
    keepSpeed: () => void (telling.speed = false),
    /** The server stops when a look has just begun. */
    async restart() {
      // The result is thrown away, as by a look that took the news and never finished.
      takeNews()
      // Modules are cached by their address, so another query gives a fresh copy with empty state.
      // The number is the farm's: a second restart of the same tractor would get the same copy
      // again.
      const again = `./follow.ts?restarted=${farms}`
      ;({ detect } = (await import(again)) as typeof running)
      await recallNews()
    },
    // Written straight to the collection, not through the method that the farmer's form calls.
    takeOut: () => Machines.update(_id, { $set: { tracker_id: '' } }),
    enter: () => person.call('Kelmora_Machines_SubmitMachine', { _id, name: 'Zetor', tracker_id: unit }),
    async moveToAnother() {
      await person.call('Kelmora_Machines_SubmitMachine', { _id, name: 'Zetor', tracker_id: '' })
      await person.call('Kelmora_Machines_SubmitMachine', { name: 'Liaz', tracker_id: unit })
    },
    /** What the farmer has in his books once he has confirmed it. */
    async books() {
      // Awaited before the works are read and once more after confirming, so that the figures are
      // final when they become text.
      await allMeasured()
      for (const { _id: id, is_not_confirmed } of worksOf(person))
        if (is_not_confirmed)
          await person.call('Kelmora_Activities_ChangeActivityType', { id, activityType: 'spraying' })
      await allMeasured()
      // Minutes are rounded, so a few seconds don't matter. Missing litres or kilometres become
      // NaN and fail the comparison, while a missing area counts as 0, as on the road.
      return worksOf(person).map(each => {
        const minutes = [each.from_date, each.to_date].map(date => Math.round((date.getTime() - BEGUN) / MINUTE))
        const litres = Fuel.getFuelConsumedFromActivity(each) ?? NaN
        const kilometres = (each.distance ?? NaN) / 1000
        return `${each.activity_type} ${minutes.join('-')}: ${each.covered_area ?? 0} ha, ${kilometres.toFixed(1)} km, ${litres.toFixed(1)} l`
      })
    },
  }
}
type Tractor = Awaited<ReturnType<typeof tractor>>

/** Each part is looked at before the next one comes. */
async function inParts({ tell, look }: Tractor, minutes: number, from = 0, to = END) {
  // The last part is cut at the end: with 27 minutes it is 216-220.
  for (let minute = from; minute < to; minute += minutes) {
    tell(minute, Math.min(to, minute + minutes))
    await look()
  }
}
/**
 * The day sets out at eight, so this is eight o'clock on the next one.
 */
const MORNING = 24 * HOUR

async function booksAfter(arrives: (tractor: Tractor) => Promise<unknown>): Promise<string[]> {
  const day = await tractor()
  await arrives(day)
  await day.look()
  // Later than any scenario gets, the longest of which enters the unit after four days, so work
  // that waits for time to pass is closed too.
  day.now(5 * MORNING)
  await day.look()
  return day.books()
}

test.each<[string, (tractor: Tractor) => Promise<unknown>]>([
  [
    'as it drives',
    async ({ now, tell, look }) => {
      // The clock is moved first: a part is told when it is over, never ahead of time.
      for (let minute = 0; minute < END; minute += 2) {
        now(minute + 2)
        tell(minute, minute + 2)
        await look()
      }
      now(END + HOUR)
      await look()
    },
  ],
  ['next morning at once', async ({ now, tell }) => [now(MORNING), tell()]],
  ['next morning one after another', async tractor => [tractor.now(MORNING), await inParts(tractor, 1)]],
  ['next morning in a few parts', async tractor => [tractor.now(MORNING), await inParts(tractor, 27)]],
  [
    'next morning from its end',
    async ({ now, tell, look }) => {
      now(MORNING)
      // Begins with 200-220 and ends with 0-20, so each part is older than what was already looked
      // at.
      for (let minute = END; minute > 0; minute -= 20) {
        tell(minute - 20, minute)
        await look()
      }
    },
  ],
  [
    'next morning in any order, looked at in between',
    async ({ now, tell, look }) => {
      now(MORNING)
      // 83 and 220 have no common divisor
      for (let i = 0; i < END; i++) {
        // The steps go 0, 83, 166, 29 and so on, and reach each of the 220 minutes exactly once.
        tell((i * 83) % END, ((i * 83) % END) + 1)
        if (i % 10 === 0) await look()
      }
    },
  ],
  [
    'twice',
    async tractor => [tractor.now(END), await inParts(tractor, 50), tractor.now(MORNING), await inParts(tractor, 27)],
  ],
  [
    'half in the evening, half after 14 hours',
    async ({ now, tell, look }) => {
      now(END)
      // Minute 40 lies in the middle of the first field, so one piece of work has to be put
      // together from both halves.
      tell(0, 40)
      await look()
      // the server goes on looking
      for (const later of [1, 13, 14]) {
        now(END + later * HOUR)
        await look()
      }
      tell(40)
    },
  ],
  [
    'through a restart',
    async tractor => {
      tractor.now(MORNING)
      await inParts(tractor, 15, 0, 180)
      // Minute 180 is in the middle of the second field: its work is begun by one copy of the
      // detection and ended by the other.
      await tractor.restart()
      await inParts(tractor, 15, 180)
    },
  ],
  [
    'in the evening, and its morning just before a restart',
    async ({ now, tell, look, restart }) => {
      now(END)
      tell(150)
      await look()
      now(MORNING)
      // Told but not looked at when the restart comes; the afternoon was.
      tell(0, 150)
      await restart()
    },
  ],
  [
    'by a clock some minutes ahead, and the unit is off for the night',
    async ({ now, tell, look }) => {
      for (let minute = 0; minute < END; minute += 5) {
        // The part reaches to minute + 5 while the server is at minute + 1, so its end lies up to
        // four minutes in the future.
        now(minute + 1)
        tell(minute, minute + 5)
        await look()
      }
      now(END + 14 * HOUR)
      await look()
    },
  ],
  [
    'in part once the unit was in another machine',
    async ({ now, tell, look, moveToAnother }) => {
      now(END)
      tell(150)
      await look()
      // From here on the unit reports the earlier hours of the day, though it already sits in the
      // other machine.
      await moveToAnother()
      tell(40, 150)
      await look()
      now(MORNING)
      tell(0, 40)
    },
  ],
  [
    'by a clock that shows local time as if it were UTC',
    async ({ now, tell, look }) => {
      for (let minute = 0; minute < END; minute += 5) {
        now(minute + 5)
        // Reported times are two hours late by the server's clock, yet the books must say 0-5 and
        // not 120-125.
        tell(minute, minute + 5, 2 * HOUR)
        await look()
      }
    },
  ],
  [
    'by a clock that was two hours ahead for the first field',
    async ({ now, tell, look }) => {
      for (let minute = 0; minute < END; minute += 5) {
        now(minute + 5)
        // The clock changes in the break after minute 70, between the two fields.
        tell(minute, minute + 5, minute < 70 ? 2 * HOUR : 0)
        await look()
      }
    },
  ],
  [
    'by a clock that is set right while it works',
    async ({ now, tell, look }) => {
      for (let minute = 0; minute < END; minute += 0.5) {
        now(minute + 0.5)
        // Here it jumps back at 180, within the second field, and must neither split that work nor
        // count it twice.
        tell(minute, minute + 0.5, minute < 180 ? 2 * HOUR : 0)
        await look()
      }
    },
  ],
  [
    'before it was entered in a machine',
    async ({ takeOut, now, tell, look, enter }) => [takeOut(), now(END), tell(), await look(), await enter()],
  ],
  [
    'four days before it was entered',
    async ({ takeOut, now, tell, look, enter }) => {
      takeOut()
      now(END)
      tell()
      await look()
      now(4 * MORNING)
      await enter()
    },
  ],
  [
    'four days before it was entered, just before a restart',
    async ({ takeOut, now, tell, look, enter, restart }) => {
      takeOut()
      now(END)
      tell()
      await look()
      now(4 * MORNING)
      // No look comes between entering and the restart, so the old reports have to be found by the
      // new copy.
      await enter()
      await restart()
    },
  ],
  [
    'in part before it was entered',
    async ({ takeOut, now, tell, look, enter }) => {
      takeOut()
      // Entered halfway through the first field: what was told before and what comes after make
      // one piece of work.
      now(30)
      tell(0, 30)
      await look()
      await enter()
      now(END)
      tell(30)
    },
  ],
])('a day is the same in the books, told %s', async (_, arrives) => {
  // Order counts. The 24.0 l are 4.8 ha at the 5 l of the spraying norm set for this tractor.
  expect(await booksAfter(arrives)).toEqual([
    'transport 0-5: 0 ha, 1.7 km, 0.5 l',
    'spraying 5-65: 4.8 ha, 8.0 km, 24.0 l',
    'transport 65-70: 0 ha, 1.3 km, 0.4 l',
    'transport 150-155: 0 ha, 1.9 km, 0.6 l',
    'spraying 155-215: 4.8 ha, 8.2 km, 24.0 l',
    'transport 215-220: 0 ha, 1.4 km, 0.4 l',
  ])
})

test.each<[string, (tractor: Tractor) => Promise<unknown>]>([
  [
    'each place looked at, and the rest in parts',
    async tractor => [await inParts(tractor, 1 / 6, 0, 5), await inParts(tractor, 27, 5)],
  ],
  [
    'morning and afternoon in turns',
    async ({ tell, look }) => {
      // Minute 0 of the morning comes right after minute 150, and so on, with a look after each
      // ten pairs.
      for (let minute = 0; minute < 70; minute++) {
        tell(150 + minute, 151 + minute)
        tell(minute, minute + 1)
        if (minute % 10 === 9) await look()
      }
    },
  ],
  [
    'in any order',
    async ({ tell }) => {
      // 83 and 220 have no common divisor
      for (let i = 0; i < END; i++) tell((i * 83) % END, ((i * 83) % END) + 1)
    },
  ],
])('a tractor whose unit tells no speed has its day in the books, told %s', async (_, arrives) => {
  // Speed is switched off before anything is told, and the whole day arrives on the next morning.
  const books = await booksAfter(day => {
    day.keepSpeed()
    day.now(MORNING)
    return arrives(day)
  })
  // Minutes, areas and litres are as with speed; a few distances differ by 0.1 km.
  expect(books).toEqual([
    'transport 0-5: 0 ha, 1.7 km, 0.5 l',
    'spraying 5-65: 4.8 ha, 7.9 km, 24.0 l',
    'transport 65-70: 0 ha, 1.4 km, 0.4 l',
    'transport 150-155: 0 ha, 1.9 km, 0.6 l',
    'spraying 155-215: 4.8 ha, 8.2 km, 24.0 l',
    'transport 215-220: 0 ha, 1.3 km, 0.4 l',
  ])
})
