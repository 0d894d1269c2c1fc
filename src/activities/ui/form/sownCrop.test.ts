// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { dayOf } from '../../../core/data/dates.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { startMirror } from '../../../platform/browser.ts'
import { setSent, tryOut } from '../../../platform/documents/browser/mirror.ts'
import { randomId } from '../../../platform/documents/ids.ts'
import { perform, setRoad } from '../../../platform/methods/method.ts'
import { setCallerSource } from '../../../platform/rights/caller.ts'
import kept from '../../store/kept.ts'
import { offerOfCrop } from './sownCrop.ts'

const answer = vi.hoisted(() => ({ yes: () => Promise.resolve() }))
vi.mock('../../../shell/offers.ts', () => ({
  $dialog: {
    ConfirmationDialog: ({ props }: { props: { confirmCallback(): Promise<void> } }) =>
      (answer.yes = props.confirmCallback),
  },
  subsCache: { subscribe: vi.fn() },
}))
vi.mock('../../../widgets/offers.ts', () => ({ feedback: vi.fn() }))

const works: object[] = []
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
  const finder = finders[method.name]
  if (finder) return finder.find([works, []], args[0])
  tryOut(() => perform(method, args))
})

/** Writes down what was sown on the field, and says that its crop is to be recorded. */
async function sow(fieldId: string, [crop_id, crop_name]: readonly [string, string], day: string, hectares: number) {
  const at = new Date(`${day}T09:00:00`)
  const work = {
    _id: randomId(),
    activity_type: 'planting',
    done: true,
    from_date: at,
    to_date: at,
    land_areas: [{ land_area_id: fieldId, covered_area: hectares }],
    inputs: [{ input_type: 'crop', input_id: crop_id, input_name: crop_name }],
  }
  works.push(work)
  const ask = await offerOfCrop(work as never)?.()
  ask?.()
  await answer.yes()
}

const crops = {
  wheat: ['105', 'Pšenice ozimá'],
  barley: ['96', 'Ječmen jarní'],
  mustard: ['250', 'Hořčice bílá'],
} as const
type Sown = readonly [crop: keyof typeof crops, day: string, hectares: number]

test.each<[what: string, first: Sown, second: Sown, recorded: string[]]>([
  [
    'two crops side by side',
    ['wheat', '2025-10-01', 5],
    ['barley', '2026-03-20', 5],
    ['Pšenice ozimá 2025-10-01 2026-08-31', 'Ječmen jarní 2026-03-20 2026-12-31 5 ha'],
  ],
  [
    'barley in place of wheat that froze',
    ['wheat', '2025-10-01', 10],
    ['barley', '2026-03-20', 10],
    ['Pšenice ozimá 2025-10-01 2026-03-19', 'Ječmen jarní 2026-03-20 2026-12-31'],
  ],
  [
    'mustard after wheat, as an intercrop',
    ['wheat', '2025-10-01', 10],
    ['mustard', '2026-08-10', 10],
    ['Pšenice ozimá 2025-10-01 2026-08-09', 'Hořčice bílá 2026-08-10 2026-12-31 intercrop'],
  ],
])('without a signal the device knows of the crop that was recorded before: %s', async (_, first, second, recorded) => {
  const land_area_id = randomId()
  const field = { _id: land_area_id, company_id: 'farma', size: 10, valid_from: new Date('2020-01-01') }
  setSent(Fields.name, land_area_id, () => field)
  for (const [crop, ...sown] of [first, second]) await sow(land_area_id, crops[crop], ...sown)
  const found = FieldCrops.find({ land_area_id }).map(crop => {
    const place = crop.covered_area ? [`${crop.covered_area} ha`] : []
    const use = crop.fertilizer ? ['intercrop'] : []
    return [crop.crop_name, dayOf(crop.valid_from), dayOf(crop.valid_to), ...place, ...use].join(' ')
  })
  expect(found).toEqual(recorded)
})
