/*
 * Checks what the form tells from the works that the device knows: how much a store card has lost
 * since its stock was told, and how much nitrogen a crop has got. The road answers the timeline
 * with works made here, and waitingChanges gives what is not sent yet. For the stock the hour of a
 * stored work matters: it was told at 12, and the id of a work says whether that was before or
 * after.
 */
import { expect, test, vi } from 'vitest'
import { FieldCrops } from '../../fields/data/cropRecords.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { startMirror, setSent } from '../../platform/documents/browser/mirror.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { ClientFertilizers } from '../../shell/data/clientFertilizers.ts'
import { knownBalance, takenSince } from './withoutSignal.ts'

const at = (hour: number) => new Date(2026, 3, 10, hour)
const waitingChanges = vi.hoisted(() => vi.fn(() => [] as object[]))
vi.mock('../../platform/browser.ts', () => ({
  act: () => Promise.resolve(),
  // No change belongs to an open form here, so its work is left out only by the id that the tests
  // pass.
  changeOf: () => undefined,
  rememberedAt: () => at(12),
  userId: () => 'jana',
  waitingChanges,
}))
startMirror()

const dosed = (dose: number) => ({
  inputs: [{ id: 'a', input_type: 'fertilizer', input_id: 'lav', store_item_id: 'lav27', dose, dose_unit: 'kg/ha' }],
})
const work = (_id: string, dose: number, more: object = {}) => ({
  _id,
  user_id: 'jana',
  activity_type: 'fertilizing',
  from_date: at(8),
  to_date: at(9),
  land_areas: [{ land_area_id: 'f', covered_area: 10 }],
  ...dosed(dose),
  ...more,
})
/** Of a record that was written down at that hour. */
const idOf = (hour: number) => (at(hour).getTime() / 1000).toString(16).padEnd(24, '0')
/**
 * The method has to equal the name of submitActivity, or the change is not taken for a save. A new
 * work without _id and written gets the seed as its id.
 */
const save = (seed: string, params: object) => ({ seed, method: 'Kelmora_Activities_SubmitActivity', params: [params] })

// 100 kg/ha on 10 ha are 1000 kg, so 1 t. A correction counts by its difference: from 100 to 150
// kg/ha it is 0.5 t. Of two in a row, 100 to 150 to 200, the first opened work is the base, which
// makes 1 t.
test.each([
  ['what the device was told already', [work(idOf(9), 100)], [], 0],
  ['what was stored since', [work(idOf(13), 100)], [], 1],
  ['what a colleague has stored since, whose clock may be wrong', [work(idOf(13), 100, { user_id: 'petr' })], [], 0],
  ['what waits', [work('new', 100)], [save('new', work('', 100, { _id: undefined }))], 1],
  ['what is only planned', [work(idOf(13), 100, { done: false })], [], 0],
  [
    'the difference that a waiting correction makes',
    [work(idOf(9), 150)],
    [save('s', { _id: idOf(9), ...dosed(150), before: dosed(100), opened: work(idOf(9), 100) })],
    0.5,
  ],
  [
    'all that several waiting corrections of a work make',
    [work(idOf(9), 200)],
    [100, 150].map((dose, i) =>
      save(`s${i}`, { _id: idOf(9), ...dosed(dose + 50), before: dosed(dose), opened: work(idOf(9), dose) }),
    ),
    1,
  ],
  ['nothing of the open form', [work('open', 100)], [save('open', work('', 100, { _id: undefined }))], 0],
])('without a signal the stock is less by %s', async (_, known, waiting, tonnes) => {
  setRoad(() => Promise.resolve(known))
  waitingChanges.mockReturnValue(waiting)
  expect(await takenSince({ _id: 'lav27', unit: 't' }, 'open')).toBeCloseTo(tonnes)
  waitingChanges.mockReturnValue([])
})

test('without a signal the nitrogen of a crop is told by the works that the device knows', async () => {
  const land_area = { VYNOSHLADINA: [{ VYNOSHLADINAKOD: '1', VYMERA: 10 }] }
  setSent(Fields.name, 'f', () => ({ _id: 'f', size: 10, land_area, valid_from: new Date(2020, 0, 1) }))
  const wheat = { crop_id: '97', crop_name: 'Ječmen ozimý', land_area_id: 'f' }
  const times = { valid_from: new Date(2025, 8, 25), valid_to: new Date(2026, 7, 1) }
  setSent(FieldCrops.name, 'c', () => ({ _id: 'c', ...wheat, ...times }))
  // The mocked act loads nothing, so the fertilizer has to be there beforehand.
  ClientFertilizers.insert({ _id: 'lav', NAZ: 'LAV 27', CH_N: 27 } as object)
  const elsewhere = { land_areas: [{ land_area_id: 'g', covered_area: 10 }] }
  const lastSpring = { from_date: new Date(2025, 3, 1), to_date: new Date(2025, 3, 1) }
  // Only the first counts: the second lies on another field, the third came before this crop was
  // sown, and the last is in the open form. 100 kg/ha with 27 % of nitrogen give the 27 expected
  // below.
  const known = [work('a', 100), work('b', 100, elsewhere), work('c', 100, lastSpring), work('open', 100)]
  setRoad(() => Promise.resolve(known))
  const balance = await knownBalance('f', FieldCrops.findOne('c')!, { _id: 'open', from_date: at(14) })
  expect(balance).toMatchObject({ averageN: expect.closeTo(27) as number, isIncomplete: true })
  expect(balance!.nitrogenInputLimit).toBeGreaterThan(27)
})
