import { afterAll, beforeEach, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../reports/server/index.ts'
import './index.ts'
import '../../refueling/server/index.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { Machines } from '../../machines/data/machines.ts'
import { Refueling } from '../../refueling/data/refueling.ts'
import { filling, fillingFarm, fuelOf } from '../../refueling/server/testing.ts'
import { Activities } from '../data/activities.ts'
import type { MergePreview } from '../data/methods.ts'

const farm = await fillingFarm()
afterAll(() => farm.server.close())

const litres = (amount: number) => ({ fuel: { consumed: amount, unit: 'l' } })
const diesel = () =>
  Activities.find({ archived: null }).map(
    work => [work.machine_id, Fuel.getFuelConsumedFromActivity(work) ?? 0] as const,
  )
const total = () => diesel().reduce((sum, [, amount]) => sum + amount, 0)

let works: Record<string, string>
beforeEach(() => {
  for (const each of [Activities, Refueling, Machines]) each.remove({})
  const crystal = farm.machine('chip-1', { name: 'Crystal' })
  const forterra = farm.machine(undefined, { name: 'Forterra' })
  works = {
    strážnice: farm.work(crystal, 10, 19.03),
    lány: farm.work(crystal, 12, 9.3),
    later: farm.work(crystal, 35, 5),
    rybník: farm.work(forterra, 10, 3, litres(14.82)),
    humna: farm.work(forterra, 11, 2, litres(10)),
    garden: farm.work(farm.machine(undefined, { name: 'Proxima' }), 11, 1, litres(5)),
  }
  farm.take(filling('a', 0, 80), filling('b', 30, 141.65), filling('c', 40, 50))
  expect([works.strážnice!, works.lány!].map(fuelOf)).toEqual([95.15, 46.5])
})

test.each<[string, string[], boolean, MergePreview['movedLitres']]>([
  ['measured litres and typed ones of two machines', ['strážnice', 'rybník'], false, []],
  ['the other way round', ['rybník', 'strážnice'], false, []],
  ['work before and after a filling', ['lány', 'later'], false, []],
  ['work of one filling', ['strážnice', 'lány'], true, []],
  ['typed litres of one machine', ['rybník', 'humna'], true, []],
  [
    'typed litres of two machines',
    ['rybník', 'garden'],
    true,
    [
      { machine: 'Forterra', litres: 5 },
      { machine: 'Proxima', litres: -5 },
    ],
  ],
])('merging burns no diesel and makes none: %s', async (_, names, isMerged, movedLitres) => {
  const ids = names.map(name => works[name]!)
  const before = diesel()
  const burned = total()
  const preview = farm.jana.call<MergePreview>('Orvana_Activities_PreviewMerge', { ids })
  const said = await preview.catch((failure: unknown) => failure)
  expect(diesel()).toEqual(before)
  const merging = farm.jana.call('Kelmora_Activities_MergeActivities', { ids })
  if (!isMerged) {
    await expect(merging).rejects.toMatchObject({ error: 'incorect_fuel' })
    expect(said).toMatchObject({ error: 'incorect_fuel' })
    expect(diesel()).toEqual(before)
    return
  }
  await merging
  expect(total()).toBeCloseTo(burned, 2)
  expect(said).toMatchObject({
    movedLitres: movedLitres.map(({ machine, litres }) => ({ machine, litres: expect.closeTo(litres, 2) as number })),
  })
  expect((said as MergePreview).merged.fuel!.consumed).toBe(fuelOf(Activities.findOne(ids[0])!.merged_to!))
})
