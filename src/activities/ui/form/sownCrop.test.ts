// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { dayOf } from '../../../core/data/dates.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { revocable, startMirror } from '../../../platform/browser.ts'
import { Failure } from '../../../platform/data.ts'
import { setSent, tryOut } from '../../../platform/documents/browser/mirror.ts'
import { randomId } from '../../../platform/documents/ids.ts'
import { begunWork } from '../../../platform/link/browser/revocable.ts'
import { perform, setRoad } from '../../../platform/methods/method.ts'
import { setCallerSource } from '../../../platform/rights/caller.ts'
import type { Activity } from '../../data/activities.ts'
import kept from '../../store/kept.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'
import { offerOfCrop, offerOfCrops } from './sownCrop.ts'

/**
 * Holds the confirm callback of the dialog that was opened last, so that a test decides when
 * somebody says yes. It is hoisted because vitest moves `vi.mock` above the other statements.
 */
const answer = vi.hoisted(() => ({ yes: () => Promise.resolve() }))
vi.mock('../../../shell/offers.ts', () => ({
  $dialog: {
    // Nothing here ever calls `close-dialog`, so the promise of an opened question stays pending:
    // tests start it with `void` and must not await it.
    ConfirmationDialog: ({ props }: { props: { confirmCallback(): Promise<void> } }) =>
      (answer.yes = props.confirmCallback),
  },
  subsCache: { subscribe: vi.fn() },
}))
vi.mock('../../../widgets/offers.ts', () => ({ feedback: vi.fn() }))

/**
 * What the device knows of works. The finders get this very array, so tests empty or splice it to
 * make the device forget a work.
 */
const works: WorkingCopy[] = []
const finders = kept.finders as Record<string, { find(known: unknown, asked: unknown): unknown } | undefined>
startMirror()
const me = { _id: 'jana', companyId: 'farma', roles: { farma: ['companyAdmin'] } }
const jana = { userId: 'jana', user: me, isSimulation: true, newId: randomId, unblock() {}, afterCommit() {} }
setCallerSource(
  () => jana,
  () => me,
)
// without a signal the device answers what is asked, and tries out what is to be stored
setRoad(async (method, args) => {
  // Checked before anything else, so that a call made by work that was taken back is refused and
  // stores nothing.
  if (begunWork()?.isRevoked) throw new Failure('link.cancelled')
  const finder = finders[method.name]
  if (finder) return finder.find([works, []], args[0])
  tryOut(() => perform(method, args))
})

const crops = {
  wheat: ['105', 'Pšenice ozimá'],
  barley: ['96', 'Ječmen jarní'],
  rye: ['112', 'Žito ozimé'],
  mustard: ['250', 'Hořčice bílá'],
  clover: ['72', 'Jetel luční'],
} as const
type Crop = keyof typeof crops

const inputsOf = (seeds: string) =>
  seeds.split(' and ').map(seed => {
    const [input_id, input_name] = crops[seed as Crop]
    return { input_type: 'crop', input_id, input_name }
  })

/** Writes down what was sown on the field. */
function writeDown(fieldId: string, seeds: string, day: string, hectares: number): WorkingCopy {
  // Without an offset this is read as local time, and nine in the morning keeps well away from
  // midnight.
  const at = new Date(`${day}T09:00:00`)
  const work = {
    _id: randomId(),
    activity_type: 'planting',
    done: true,
    from_date: at,
    to_date: at,
    land_areas: [{ land_area_id: fieldId, covered_area: hectares }],
    inputs: inputsOf(seeds),
  }
  // The work has to be known before its offer is made, because the finders answer from `works`.
  works.push(work as WorkingCopy)
  return work as WorkingCopy
}
/** Says as well that its crops are to be recorded. */
const sow = (...sown: Parameters<typeof writeDown>) => agree(offerOfCrop(writeDown(...sown)))
async function agree(offer: ReturnType<typeof offerOfCrop>) {
  const ask = await offer?.()
  // Opening the question puts its callback into `answer.yes` at once, so the next line confirms
  // this question and not the one before.
  void ask?.()
  await answer.yes()
}

function tenHectares(): string {
  // A new id for each field keeps the crops of one test out of the next. The field is valid from
  // 2020, long before the first sowing.
  const field = { _id: randomId(), company_id: 'farma', size: 10, valid_from: new Date('2020-01-01') }
  setSent(Fields.name, field._id, () => field)
  return field._id
}

/**
 * Writes each crop that isn't archived as name, first day, last day or a dash, then hectares where
 * `covered_area` is set. A missing area doesn't prove that the whole field was sown: wheat on 5 of
 * 10 ha is listed without one when it came first.
 */
const cropsOn = (land_area_id: string) =>
  FieldCrops.find({ land_area_id, archived: null }).map(crop => {
    const place = crop.covered_area ? [`${crop.covered_area} ha`] : []
    const use = crop.fertilizer ? ['intercrop'] : []
    return [crop.crop_name, dayOf(crop.valid_from), dayOf(crop.valid_to) || '–', ...place, ...use].join(' ')
  })

type Sown = readonly [crops: string, day: string, hectares: number]

// What the second sowing does depends on the room left on the 10 ha. Wheat on 5 and barley on 5
// both fit, so wheat keeps its end in August. Barley on all 10 ends the wheat on 2026-03-19, the
// day before; barley on 4 splits it into 6 ha that go on and 4 ha that end. Clover under barley
// starts on 2026-09-01, the day after the barley ends.
test.each<[what: string, sown: Sown[], recorded: string[]]>([
  [
    'two crops side by side',
    [
      ['wheat', '2025-10-01', 5],
      ['barley', '2026-03-20', 5],
    ],
    ['Pšenice ozimá 2025-10-01 2026-08-31', 'Ječmen jarní 2026-03-20 2026-12-31 5 ha'],
  ],
  [
    'barley in place of wheat that froze',
    [
      ['wheat', '2025-10-01', 10],
      ['barley', '2026-03-20', 10],
    ],
    ['Pšenice ozimá 2025-10-01 2026-03-19', 'Ječmen jarní 2026-03-20 2026-12-31'],
  ],
  [
    'barley on a part where wheat froze',
    [
      ['wheat', '2025-10-01', 10],
      ['barley', '2026-03-20', 4],
    ],
    [
      'Pšenice ozimá 2025-10-01 2026-08-31 6 ha',
      'Pšenice ozimá 2025-10-01 2026-03-19 4 ha',
      'Ječmen jarní 2026-03-20 2026-12-31 4 ha',
    ],
  ],
  [
    'mustard after wheat, as an intercrop',
    [
      ['wheat', '2025-10-01', 10],
      ['mustard', '2026-08-10', 10],
    ],
    ['Pšenice ozimá 2025-10-01 2026-08-09', 'Hořčice bílá 2026-08-10 2026-12-31 intercrop'],
  ],
  [
    'clover under barley',
    [
      ['barley', '2026-03-20', 10],
      ['clover', '2026-04-05', 10],
    ],
    ['Ječmen jarní 2026-03-20 2026-08-31', 'Jetel luční 2026-09-01 –'],
  ],
  [
    'clover under barley that is written down later',
    [
      ['clover', '2026-04-05', 10],
      ['barley', '2026-03-20', 10],
    ],
    ['Jetel luční 2026-09-01 –', 'Ječmen jarní 2026-03-20 2026-08-31'],
  ],
  [
    'clover under barley of the same work',
    [['barley and clover', '2026-03-20', 10]],
    ['Ječmen jarní 2026-03-20 2026-08-31', 'Jetel luční 2026-09-01 –'],
  ],
  [
    'clover and barley of one work, on a part of the field',
    [
      ['wheat', '2025-10-01', 6],
      ['clover and barley', '2026-03-20', 4],
    ],
    ['Pšenice ozimá 2025-10-01 2026-08-31', 'Ječmen jarní 2026-03-20 2026-08-31 4 ha', 'Jetel luční 2026-09-01 – 4 ha'],
  ],
])('without a signal the device knows of the crop that was recorded before: %s', async (_, sown, recorded) => {
  const land_area_id = tenHectares()
  // One after the other, since the question about a later sowing depends on the crops already
  // recorded for the earlier one.
  for (const each of sown) await sow(land_area_id, ...each)
  expect(cropsOn(land_area_id)).toEqual(recorded)
})

const wheat = 'Pšenice ozimá 2026-09-25 2027-08-31'
// Wheat on 6 ha and rye on 4 fill the field exactly, so neither ends the other, even if rye came a
// day earlier. More of the same wheat adds no second crop.
test.each<[what: string, sown: Sown, recorded: string[]]>([
  ['another crop on the rest', ['rye', '2026-09-25', 4], [wheat, 'Žito ozimé 2026-09-25 2027-08-31 4 ha']],
  ['another crop on the rest a day before', ['rye', '2026-09-24', 4], [wheat, 'Žito ozimé 2026-09-24 2027-08-31 4 ha']],
  ['the same crop on the rest a day later', ['wheat', '2026-09-26', 4], [wheat]],
])('a colleague whose phone knew nothing of the wheat has sown %s', async (_, sown, recorded) => {
  const land_area_id = tenHectares()
  works.length = 0
  const asks: (() => Promise<void>)[] = []
  for (const each of [['wheat', '2026-09-25', 6] as const, sown]) {
    // Both questions are put together before either is answered, and `works` is emptied in
    // between, so the second knows neither the work nor the crop of the first.
    const ask = await offerOfCrop(writeDown(land_area_id, ...each))?.()
    void ask?.()
    // Kept right away, because the next dialog overwrites `answer.yes`.
    asks.push(answer.yes)
    works.length = 0
  }
  for (const agreed of asks) await agreed()
  expect(cropsOn(land_area_id)).toEqual(recorded)
})

test('whoever takes back that a crop is to be recorded leaves what grew there before', async () => {
  const land_area_id = tenHectares()
  await sow(land_area_id, 'wheat', '2025-10-01', 10)
  const ask = await offerOfCrop(writeDown(land_area_id, 'barley', '2026-03-20', 10))?.()
  void ask?.()
  // Taken back before the recording gets through, so the road refuses it. Had it gone on, the
  // wheat would end on 2026-03-19 instead of in August.
  const [work, takeBack] = revocable(() => answer.yes())
  takeBack()
  await expect(work).rejects.toMatchObject({ error: 'link.cancelled' })
  expect(cropsOn(land_area_id)).toEqual(['Pšenice ozimá 2025-10-01 2026-08-31'])
})

test('a field that took two days to sow gets its crop once, though somebody is asked about both together', async () => {
  const land_area_id = tenHectares()
  const both = ['2026-09-25', '2026-09-26'].map(day => [writeDown(land_area_id, 'wheat', day, 5)] as const)
  // Both days go into one offer, where changes for the same field and the same sowing are merged;
  // the crop counts from the first day.
  await agree(offerOfCrops(both))
  expect(cropsOn(land_area_id)).toEqual(['Pšenice ozimá 2026-09-25 2027-08-31'])
})

test('sowings that are taken back together leave no crops, and what had ended for them goes on', async () => {
  const [one, other] = [tenHectares(), tenHectares()]
  await sow(one, 'wheat', '2025-10-01', 10)
  // Leaves the wheat out of `gone` below: its work is not taken back, only those that came after
  // it.
  works.length = 0
  await sow(one, 'barley and clover', '2026-03-20', 10)
  await sow(other, 'mustard', '2026-08-10', 10)
  const gone = works.splice(0)
  // A pair without a work but with a stored one means that the sowing no longer exists, so its
  // crops are to go.
  await agree(offerOfCrops(gone.map(work => [undefined, work as Activity])))
  const left = FieldCrops.find({ land_area_id: { $in: [one, other] }, archived: null })
  expect(left.map(crop => `${crop.crop_name} ${dayOf(crop.valid_to)}`)).toEqual(['Pšenice ozimá 2026-08-31'])
})

// `back` holds positions in `sown`, which match those in `works` because the array is emptied
// first. Without the barley, clover counts from its own day, 2026-04-05; if wheat comes back in
// its place, clover waits until 2026-09-01.
test.each<[what: string, sown: Sown[], back: number[], left: string[]]>([
  [
    'barley',
    [
      ['barley', '2026-03-20', 10],
      ['clover', '2026-04-05', 10],
    ],
    [0],
    ['Jetel luční 2026-04-05 –'],
  ],
  [
    'barley that was written down later',
    [
      ['clover', '2026-04-05', 10],
      ['barley', '2026-03-20', 10],
    ],
    [1],
    ['Jetel luční 2026-04-05 –'],
  ],
  [
    'barley in place of wheat that froze',
    [
      ['wheat', '2025-10-01', 10],
      ['barley', '2026-03-20', 10],
      ['clover', '2026-04-05', 10],
    ],
    [1],
    ['Jetel luční 2026-09-01 –', 'Pšenice ozimá 2025-10-01 2026-08-31'],
  ],
  [
    'barley on a part of the field',
    [
      ['barley', '2026-03-20', 6],
      ['clover', '2026-04-05', 6],
    ],
    [0],
    ['Jetel luční 2026-04-05 – 6 ha'],
  ],
  [
    'wheat that was sown after the barley above it',
    [
      ['barley', '2026-03-20', 10],
      ['clover', '2026-04-05', 10],
      ['wheat', '2026-10-01', 10],
    ],
    [2],
    ['Jetel luční 2026-09-01 –', 'Ječmen jarní 2026-03-20 2026-08-31'],
  ],
  [
    'both of them',
    [
      ['barley', '2026-03-20', 10],
      ['clover', '2026-04-05', 10],
    ],
    [0, 1],
    [],
  ],
  ['both of them, sown in one work', [['barley and clover', '2026-03-20', 10]], [0], []],
])('clover under a crop that is taken back stands as if that had never been there: %s', async (_, sown, back, left) => {
  const land_area_id = tenHectares()
  works.length = 0
  for (const each of sown) await sow(land_area_id, ...each)
  // Crops that are put back may come in another order, hence the sorting. It goes by character
  // codes, so "Jetel" stands before "Ječmen", and `left` has to be written in that order.
  const grown = () => cropsOn(land_area_id).sort()
  const before = grown()
  const gone = back.map(i => works[i]!)
  const others = works.filter(work => !gone.includes(work))
  // The works must be gone from the device before the offer is made; otherwise they would count as
  // still standing and keep their crops.
  works.splice(0, works.length, ...others)
  await agree(offerOfCrops(gone.map(work => [undefined, work as Activity])))
  expect(grown()).toEqual(left)
  works.push(...gone)
  // Recording the same works again has to lead back to the state before, whichever of them had
  // been taken out.
  for (const work of gone) await agree(offerOfCrop(work))
  expect(grown()).toEqual(before)
})

test.each([
  ['clover', ['Jetel luční 2026-03-20 –']],
  ['barley', ['Ječmen jarní 2026-03-20 2026-08-31']],
])('of barley and clover that were written down in one work %s alone was sown', async (seeds, left) => {
  const land_area_id = tenHectares()
  works.length = 0
  await sow(land_area_id, 'barley and clover', '2026-03-20', 10)
  const [stored] = works
  // A new object with the same id, so `stored` still names both crops and the offer can compare
  // the two. Clover left alone starts on the day of sowing, not after a barley harvest.
  works[0] = { ...stored, inputs: inputsOf(seeds) } as WorkingCopy
  await agree(offerOfCrop(works[0], stored as Activity))
  expect(cropsOn(land_area_id)).toEqual(left)
})

test('a sowing that stands after all keeps its crop, though somebody wanted to take it back', async () => {
  await sow(tenHectares(), 'wheat', '2025-10-01', 10)
  // The work is passed as taken back but is still in `works`, so the search finds nothing to
  // change and no question comes.
  expect(await offerOfCrops([[undefined, works.at(-1) as Activity]])?.()).toBeUndefined()
})
