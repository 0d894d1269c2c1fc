import type { Polygon } from 'geojson'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Users } from '../../../accounts/data/users.ts'
import '../../../accounts/server/index.ts'
import { Activities, type ActivityDraft } from '../../../activities/data/activities.ts'
import '../../../activities/server/index.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import '../../../fields/server/index.ts'
import { createFieldsFromPolygons } from '../../../fields/server/splitting.ts'
import { addTexts } from '../../../platform/data.ts'
import { asUser } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import '../../../reports/server/index.ts'
import { EagriFertilizersNitro } from '../../data/codeLists/fertilizers.ts'
import type { PFExport, PFImportResult } from '../../data/export/importerApi.ts'
import texts from '../../texts/cs.json' with { type: 'json' }
import { thePortal } from '../portal/connection.ts'
import { samplePortal } from '../portal/samplePortal.ts'
import { heldBy } from '../portal/sampleReports.ts'
import '../index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  addTexts('cs', texts)
  thePortal.use(samplePortal(0))
  server = await testServer()
  EagriFertilizersNitro.insert({ _id: 'nitrate', ID: '3001', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
})
afterAll(() => server.close())

/** A soil block of each of two farms in the sample village, by their subjects. */
const blocks = { '1000120011': '8120108', '1000120022': '8120115' }
const input = { input_type: 'fertilizer', input_id: 'nitrate', dose: 200, dose_unit: 'kg/ha', store_item_id: '-1' }

/** Somebody with an account at the portal, and fields that were fertilised on these days. */
async function farm(name: string, username: string, days: string[], subjectId: keyof typeof blocks = '1000120011') {
  const client = await server.person(`${name}@farma.cz`)
  const eagri = { username, password: 'klic', subjectId }
  await client.call('Orvana_User_SaveEagriAccount', { name, eagri })
  const works = asUser(client.userId, () => {
    const land_area = { IDDPB: blocks[subjectId], CTVEREC: '660-1130', ZKOD: '001' }
    const field = Fields.insert({ name: 'Lán', size: 4, valid_from: new Date('2015-01-01'), land_area })
    const crop = { crop_id: '105', crop_name: 'Pšenice ozimá', valid_from: new Date('2025-09-20T00:00') }
    FieldCrops.insert({ ...crop, land_area_id: field, valid_to: new Date('2026-07-31T00:00') })
    return days.map(day => Activities.insert(spread(field, day)))
  })
  return { client, works, ...exportsOf(client) }
}
const spread = (land_area_id: string, day: string): ActivityDraft => ({
  activity_type: 'fertilizing',
  from_date: new Date(`${day}T08:00`),
  to_date: new Date(`${day}T10:00`),
  land_areas: [{ land_area_id, covered_area: 4 }],
  inputs: [input],
})
const rectangle = (west: number, east: number): Polygon => ({
  type: 'Polygon',
  coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.003 : 49])],
})
const exportsOf = (client: Client) => ({
  list: (activities: string[]) => client.call('Orvana_Eagri_AddToImportEPH', { activities }),
  prepare: () => client.call<PFExport>('Orvana_Eagri_PrepareEPH'),
  async send(importType = 1) {
    const { rows, takenBack, span } = await client.call<PFExport>('Orvana_Eagri_PrepareEPH')
    const asked = { importType, from: span?.from, to: span?.to, data: [...rows, ...takenBack] }
    return client.call<PFImportResult>('Orvana_Eagri_ImportEPH', { data: asked })
  },
  /** The last line of each run, the latest run first. */
  async ends() {
    const type = 'eagriImportEPH'
    const runs = await client.call<{ created: Date }[]>('AppLogs_AppLogs_GetLastNImports', { n: 10, type })
    const ends: string[] = []
    for (const { created } of runs) {
      const end = await client.follow('Orvana_AppLogs_Filtered', created, false, type)
      const lines = client.all('Orvana.AppLogs') as { created: Date; message: string }[]
      ends.push(lines.sort((a, b) => a.created.getTime() - b.created.getTime()).at(-1)!.message)
      end()
      await client.until(() => !client.all('Orvana.AppLogs').length)
    }
    return ends
  },
})
const done = (taken: number, all: number, added: number) =>
  `Portál farmáře potvrdil ${taken} z ${all} aplikací, nových pro něj bylo ${added}.`

test('works that are put on the list twice are reported once, with their crop, also when they are sent again', async () => {
  const { works, list, prepare, send, ends } = await farm('jana', 'jana', ['2026-03-10', '2026-04-10'])
  await list([works[0]!, works[0]!])
  await list(works)
  const { rows, errors } = await prepare()
  expect(errors).toEqual([])
  expect(rows).toMatchObject([{ field: { name: 'Lán' }, crop_name: 'Pšenice ozimá', applications: [{}, {}] }])
  expect([await send(), await send(), await send(4)]).toEqual([{ STATUS: '1' }, { STATUS: '1' }, { STATUS: '1' }])
  expect(await ends()).toEqual([done(2, 2, 0), done(2, 2, 0), done(2, 2, 2)])
})

test('what a broken link has left half told is completed by the next sending', async () => {
  const { works, list, send, ends } = await farm('eva', 'vypadek', ['2026-03-11', '2026-04-11', '2026-05-11'])
  await list(works)
  expect(await send()).toEqual({ error: 'Portál farmáře teď neodpovídá. Zkuste to prosím za chvíli.' })
  expect(await send()).toEqual({ STATUS: '1' })
  expect(await ends()).toEqual([done(3, 3, 2), done(0, 3, 0)])
})

test('a field that is divided after its work was reported is not reported anew', async () => {
  const { client, works, list, prepare, send, ends } = await farm('jiri', 'jiri', ['2026-03-16'])
  await list(works)
  const before = await prepare()
  expect(await send(2)).toEqual({ STATUS: '1' })
  const parts = asUser(client.userId, () => {
    const id = before.rows[0]!.field._id
    const halves = [rectangle(15, 15.002), rectangle(15.002, 15.004)]
    Fields.update(id, { $set: { polygon: rectangle(15, 15.004) } })
    return createFieldsFromPolygons(client.userId, id, halves, new Date('2026-06-15T00:00'))
  })
  expect(parts).toHaveLength(2)
  expect((await prepare()).rows).toMatchObject([{ field: { name: 'Lán' }, crop_name: 'Pšenice ozimá' }])
  expect(await send(2)).toEqual({ STATUS: '1' })
  expect(await ends()).toEqual([done(1, 1, 0), done(1, 1, 1)])
  // what is written down late on a part has the crop of that time, too
  await list([asUser(client.userId, () => Activities.insert(spread(parts[0]!._id, '2026-03-18')))])
  expect((await prepare()).rows.map(row => row.crop_name)).toEqual(['Pšenice ozimá', 'Pšenice ozimá'])
})

/** Hectares and dose of all that the portal has of the field that this work was done on, by their days. */
function held(work: string) {
  const { land_area_id } = Activities.findOne(work)!.land_areas![0]!
  return heldBy('1000120011')
    .filter(({ _id }) => _id.endsWith(land_area_id))
    .sort((one, other) => one.date.getTime() - other.date.getTime())
    .map(({ content: { size, fertilizers } }) => [size, fertilizers[0]!.dose])
}

test.each([2, 3, 4])(
  'merged work takes the place of its parts at the portal, and they its place, by way %i',
  async way => {
    const { client, works, list, send } = await farm(`spojeni${way}`, 'jan', ['2026-03-20', '2026-03-28'])
    asUser(client.userId, () => {
      const land_area_id = Activities.findOne(works[0])!.land_areas![0]!.land_area_id
      const half = { land_areas: [{ land_area_id, covered_area: 2 }], done: true, closed: new Date() }
      for (const work of works) Activities.update(work, { $set: half })
    })
    await list(works)
    await send(2)
    const parts = [
      [2, 200],
      [2, 200],
    ]
    expect(held(works[0]!)).toEqual(parts)

    await client.call('Kelmora_Activities_MergeActivities', { ids: works })
    const { CHYBNIK } = await send(1)
    expect(CHYBNIK).toMatchObject([{ reason: expect.stringContaining('importType2') as string }])
    expect(held(works[0]!)).toEqual(parts)
    expect(await send(way)).toEqual({ STATUS: '1' })
    expect(held(works[0]!)).toEqual([[4, 200]])

    await client.call('Orvana_Eagri_RemoveActivitiesFromExport')
    await client.call('Kelmora_Activities_ArchiveActivity', { id: works[1], returnFromArchive: true })
    await list([works[1]!])
    expect(await send(way)).toEqual({ STATUS: '1' })
    expect(held(works[0]!)).toEqual(parts)
  },
)

test('a corrected dose is told from one that the portal has renewed', async () => {
  const { client, works, list, send, ends } = await farm('oprava', 'oprava', ['2026-03-21', '2026-03-22'])
  await list(works)
  await send()
  asUser(client.userId, () => Activities.update(works[0], { $set: { 'inputs.0.dose': 300 } }))
  const { STATUS, CHYBNIK } = await send()
  expect(STATUS).toBe('2')
  expect(CHYBNIK).toEqual([
    { id: expect.stringContaining(works[0]!) as string, name: 'Lán, 21.03.2026', reason: stays },
  ])
  expect((await ends())[0]).toBe(done(1, 2, 0))
  expect(held(works[0]!)).toEqual([
    [4, 200],
    [4, 200],
  ])
  expect(await send(2)).toEqual({ STATUS: '1' })
  expect(held(works[0]!)[0]).toEqual([4, 300])
})
const stays = expect.stringContaining('zvolte „packages.ui-vue-components.components.ImportPF.importType2“') as string

test.each([3, 4])('replacing by way %i takes away what was deleted, not what can not be told now', async way => {
  const days = ['2026-03-23', '2026-03-24', '2026-03-26', '2026-03-26']
  const { client, works, list, send } = await farm(`nahrada${way}`, 'nahrada', days)
  await list(works)
  await send()
  asUser(client.userId, () => {
    Activities.update(works[0], { $set: { 'inputs.0.dose': 0 } })
    Activities.update(works[1], { $set: { is_not_confirmed: true } })
    // the last one began later that day than any that is still reported
    Activities.update(works[2], { $set: { from_date: new Date('2026-03-26T06:00') } })
    Activities.update(works[3], { $set: { archived: new Date() } })
  })
  const { STATUS, CHYBNIK } = await send(way)
  expect(STATUS).toBe('2')
  expect(CHYBNIK).toHaveLength(2)
  expect(held(works[0]!)).toHaveLength(3)
})

test.each([2, 3, 4])('work that is archived or deleted after it was reported is taken back by way %i', async way => {
  const days = ['2026-02-10', '2026-03-24', '2025-04-24']
  const { client, works, list, prepare, send } = await farm(`stazeni${way}`, 'stazeni', days)
  await list(works)
  await send()
  asUser(client.userId, () => {
    Activities.update(works[0], { $set: { archived: new Date() } })
    Activities.remove(works[2]!)
  })
  const names = ['Lán, 24.04.2025', 'Lán, 10.02.2026']
  const { takenBack, errors } = await prepare()
  expect([takenBack.map(({ name }) => name), errors]).toEqual([names, []])
  const { STATUS, CHYBNIK } = await send(1)
  expect([STATUS, CHYBNIK?.map(({ name }) => name)]).toEqual(['2', names])
  expect(held(works[1]!)).toHaveLength(3)
  expect(await send(way)).toEqual({ STATUS: '1' })
  expect(held(works[1]!)).toHaveLength(1)
  expect((await prepare()).takenBack).toEqual([])

  // nothing else is listed, and the rest of the year stays
  await client.call('Orvana_Eagri_RemoveActivitiesFromExport')
  const last = asUser(client.userId, () => {
    const { land_area_id } = Activities.findOne(works[1])!.land_areas![0]!
    return Activities.insert(spread(land_area_id, '2026-03-25'))
  })
  await list([last])
  await send(2)
  await client.call('Orvana_Eagri_RemoveActivitiesFromExport')
  asUser(client.userId, () => Activities.update(last, { $set: { archived: new Date() } }))
  expect(await send(way)).toEqual({ STATUS: '1' })
  expect(held(works[1]!)).toHaveLength(1)
})

test('a field that was taken off a reported work is named until it is taken back', async () => {
  const { client, works, list, send } = await farm('ubrano', 'ubrano', ['2026-03-25'])
  const other = asUser(client.userId, () => {
    const land_area = { IDDPB: blocks['1000120011'] }
    const id = Fields.insert({ name: 'Nivy', size: 4, valid_from: new Date('2015-01-01'), land_area })
    Activities.update(works[0], { $push: { land_areas: { land_area_id: id, covered_area: 4 } } })
    return id
  })
  const ofOther = () => heldBy('1000120011').filter(({ _id }) => _id.endsWith(other))
  await list(works)
  await send()
  asUser(client.userId, () => Activities.update(works[0], { $pull: { land_areas: { land_area_id: other } } }))
  expect(await send()).toMatchObject({ STATUS: '2', CHYBNIK: [{ name: 'Nivy, 25.03.2026', reason: stays }] })
  expect(ofOther()).toHaveLength(1)
  expect(await send(2)).toEqual({ STATUS: '1' })
  expect(ofOther()).toEqual([])
})

test('land that stands at the portal twice, since a sending broke amid a merge, is not called taken', async () => {
  const days = ['2026-03-02', '2026-03-03', '2026-03-04', '2026-03-05']
  const { client, works, list, send } = await farm('dvakrat', 'vypadek', days)
  asUser(client.userId, () => {
    for (const work of works) Activities.update(work, { $set: { done: true, closed: new Date() } })
    for (const work of works) Activities.update(work, { $set: { 'land_areas.0.covered_area': 2 } })
  })
  await list(works)
  await send()
  await send()
  await client.call('Kelmora_Activities_MergeActivities', { ids: works.slice(0, 2) })
  await client.call('Kelmora_Activities_MergeActivities', { ids: works.slice(2) })
  expect((await send(2)).error).toContain('neodpovídá')
  expect(held(works[0]!)).toHaveLength(5)
  const { STATUS, CHYBNIK } = await send(1)
  expect([STATUS, CHYBNIK?.length]).toEqual(['0', 2])
  expect(await send(2)).toEqual({ STATUS: '1' })
  expect(held(works[0]!)).toEqual([
    [4, 200],
    [4, 200],
  ])
})

test("the son's land is reported with his own account", async () => {
  const { client, works, list, send } = await farm('otec', 'otec', ['2026-03-17'])
  const eagri = { username: 'syn', password: 'klic', subjectId: '1000120022' }
  await client.call('Orvana_User_SaveEagriAccount', { name: 'syn', id: '76543218', eagri })
  const his = asUser(client.userId, () => {
    const land_area = { IDDPB: blocks['1000120022'], UZIVATEL: { IC: '76543218' } }
    const field = Fields.insert({ name: 'Nivy', size: 4, valid_from: new Date('2015-01-01'), land_area })
    return Activities.insert(spread(field, '2026-03-17'))
  })
  await list([...works, his])
  expect(await send()).toEqual({ STATUS: '1' })
})

test('what changes between seeing and sending is shown first', async () => {
  const { client, works, list, prepare, send, ends } = await farm('ota', 'ota', ['2026-03-12'])
  await list(works)
  const { rows: data } = await prepare()
  asUser(client.userId, () => Activities.update(works[0], { $set: { 'inputs.0.dose': 300 } }))
  const late = await client.call<PFImportResult>('Orvana_Eagri_ImportEPH', { data: { importType: 1, data } })
  expect(late.error).toContain('mezitím změnily')
  expect(await ends()).toEqual([])
  expect(await send()).toEqual({ STATUS: '1' })
})

test('a part that can not be reported and one that the portal refuses are told with their reasons', async () => {
  const future = `${new Date().getFullYear() + 1}-03-01`
  const days = ['2026-03-13', '2026-04-13', '2026-05-13', future]
  const { client, works, list, send } = await farm('petr', 'petr', days)
  asUser(client.userId, () => {
    Activities.update(works[1], { $set: { 'inputs.0.dose': 0 } })
    Activities.update(works[2], { $set: { is_not_confirmed: true } })
  })
  await list(works)
  const { STATUS, CHYBNIK } = await send()
  expect(STATUS).toBe('2')
  expect(CHYBNIK?.map(({ reason }) => reason)).toEqual([
    'práci ještě nikdo nepotvrdil',
    'LAV 27: chybí dávka',
    'datum je v budoucnosti',
  ])
  expect((await send(4)).error).toContain('onlyOneYearStatus')
})

test('a wrong key is told, and without an account nothing is begun', async () => {
  const { client, works, list, send, ends } = await farm('iva', 'neznamy', ['2026-03-14'])
  await list(works)
  expect((await send()).error).toContain('uživatelské jméno')
  expect(await ends()).toEqual([done(0, 1, 0)])
  const colleague = await server.person('bez@farma.cz', {
    ...(await client.follow('me').then(() => ({ companyId: client.all('users')[0]!.companyId }))),
    roles: { [client.all('users')[0]!.companyId as string]: ['evidences.view'] },
  })
  const theirs = exportsOf(colleague)
  expect((await theirs.prepare()).rows).toEqual([]) // each has a list of his own
  await theirs.list(works)
  // the account at the portal is the farm's
  expect((await theirs.send()).error).toContain('uživatelské jméno')
  expect(await theirs.ends()).toEqual([done(0, 1, 0)])
  Users.update(client.userId, { $unset: { 'profile.companies': 1, 'profile.company': 1, 'profile.eagri': 1 } })
  expect((await theirs.send()).error).toContain('přihlašovací údaje')
  expect(await theirs.ends()).toEqual([done(0, 1, 0)])
})

test("nobody reports another farm's work", async () => {
  const [{ works }, stranger] = [await farm('olga', 'olga', ['2026-03-15']), await farm('cizi', 'cizi', ['2026-03-15'])]
  await expect(stranger.list(works)).rejects.toMatchObject({ error: 404 })
  await stranger.list([...works, ...stranger.works])
  expect((await stranger.prepare()).rows.flatMap(row => row.applications)).toHaveLength(1)
})
