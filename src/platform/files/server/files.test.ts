import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { Users } from '../../accounts/users.ts'
import { collection, FileCollection, type FileMeta, method, owned, record, type StoredFile, text } from '../../data.ts'
import { settings } from '../../server.ts'
import { type Client, testServer } from '../../testing.ts'

const disk = vi.hoisted(() => ({ free: 0 }))
vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  const told = () => ({ blocks: 1, bavail: disk.free, bsize: 2 ** 20 })
  return { ...fs, statfsSync: (path: string) => (disk.free ? told() : fs.statfsSync(path)) }
})

const folder = mkdtempSync(join(tmpdir(), 'orvana-'))
settings.dataDir = folder
const Records = collection('Test.Records', record({ user_id: text().optional(), company_id: text().optional() }), {})
const Notes = collection('Test.Notes', record({ _id: text().optional(), note: text() }))
const write = method('Test_Notes_Write', { args: [text()], may: 'signedIn', run: note => Notes.insert({ note }) })
const find = (id: string) => Records.findOne(owned(id))
const Papers = new FileCollection(
  'Test.Papers',
  '/papers',
  new Map([
    ['rental', { see: 'real_estates.view', change: 'real_estate.edit', record: find }],
    ['machine', { see: 'machines.view', change: 'machines.edit', record: find }],
  ]),
)
/** Files hang on a record of this farm. */
const about = (context: string, company_id: string): FileMeta => ({
  context,
  context_id: Records.insert({ company_id }),
})
const farm = (companyId: string, ...roles: string[]) => ({ companyId, roles: { [companyId]: roles } })
const foundedBefore = (days: number) => ({
  companyOwnerId: Users.insert({ createdAt: new Date(Date.now() - days * 86_400_000) }),
})

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

const asked = (client: Client, path: string, { headers, ...more }: RequestInit = {}) =>
  fetch(`http://127.0.0.1:${server.port}${path}`, {
    ...more,
    headers: { authorization: `Bearer ${client.token}`, 'content-type': 'application/octet-stream', ...headers },
  })

async function sent(client: Client, name: string, type: string, text: string, meta: FileMeta): Promise<StoredFile> {
  const id = await client.call<string>('Orvana_FS_Begin', {
    collection: Papers.name,
    name,
    type,
    size: text.length,
    meta,
  })
  const half = Math.ceil(text.length / 2)
  for (const at of [0, half, 0])
    await asked(client, `/upload/${id}?at=${at}`, { method: 'PUT', body: text.slice(at, at ? undefined : half) })
  return client.call<StoredFile>('Orvana_FS_Finish', id)
}

test('a file arrives whole in pieces, belongs to who sent it, and is read by nobody else', async () => {
  const jana = await server.person('jana@files.cz', farm('a', 'companyAdmin'))
  const karel = await server.person('karel@files.cz', farm('b', 'companyAdmin'))
  const file = await sent(jana, 'smlouva.pdf', 'application/pdf', 'pacht 12 ha', {
    user_id: karel.userId,
    ...about('rental', 'a'),
  })
  expect(file.meta).toMatchObject({ user_id: jana.userId, context: 'rental' })
  const answer = await asked(jana, Papers.link(file))
  expect(await answer.text()).toBe('pacht 12 ha')
  expect(answer.headers.get('content-disposition')).toMatch(/^inline/)
  const kept = { headers: { 'if-none-match': answer.headers.get('etag')! } }
  expect((await asked(jana, Papers.link(file), kept)).status).toBe(304)
  expect((await asked(karel, Papers.link(file), kept)).status).toBe(404)
  expect((await fetch(`http://127.0.0.1:${server.port}${Papers.link(file)}`)).status).toBe(401)
  const remove = { collection: Papers.name, ids: [file._id] }
  await expect(karel.call('Orvana_FS_Remove', remove)).rejects.toMatchObject({ error: 404 })
  expect(await jana.call('Orvana_FS_Remove', remove)).toBe(1)
  expect((await asked(jana, Papers.link(file))).status).toBe(404)
})

test('a storekeeper of the farm neither sees nor removes its leases', async () => {
  const jana = await server.person('jana@leases.cz', farm('c', 'companyAdmin'))
  const petr = await server.person('petr@leases.cz', farm('c', 'stores.view', 'machines.view'))
  const lease = await sent(jana, 'pacht.pdf', 'application/pdf', 'pacht', about('rental', 'c'))
  const manual = await sent(jana, 'traktor.pdf', 'application/pdf', 'olej', about('machine', 'c'))
  await petr.follow(Papers.name)
  expect(petr.all(Papers.name).map(({ _id }) => _id)).toEqual([manual._id])
  expect((await asked(petr, Papers.link(manual))).status).toBe(200)
  expect((await asked(petr, Papers.link(lease))).status).toBe(404)
  await expect(petr.follow(Papers.name, 'rental')).rejects.toMatchObject({ error: 601 })
  for (const ids of [[lease._id], [manual._id, lease._id]])
    await expect(petr.call('Orvana_FS_Remove', { collection: Papers.name, ids })).rejects.toMatchObject({ error: 601 })
  await expect(sent(petr, 'b.pdf', 'application/pdf', 'x', about('machine', 'c'))).rejects.toMatchObject({
    error: 601,
  })
})

test('a page or a drawing is saved, never opened in our name', async () => {
  const jana = await server.person('svg@files.cz', farm('d', 'companyAdmin'))
  const meta = about('rental', 'd')
  for (const type of ['image/svg+xml', 'text/html']) {
    const answer = await asked(jana, Papers.link(await sent(jana, 'x', type, '<svg onload="alert(1)"/>', meta)))
    expect(answer.headers.get('content-disposition')).toMatch(/^attachment/)
    expect(answer.headers.get('content-type')).toBe('application/octet-stream')
  }
})

test('a name that was cut amid a sign has an address all the same', async () => {
  const jana = await server.person('cut@files.cz', farm('h', 'companyAdmin'))
  const file = await sent(jana, 'pole \ud83c', 'text/plain', 'pole', about('rental', 'h'))
  expect(await (await asked(jana, Papers.link(file))).text()).toBe('pole')
})

test('a broken upload leaves nothing behind', async () => {
  const jana = await server.person('half@files.cz', farm('e', 'companyAdmin'))
  const begin = { collection: Papers.name, name: 'a', type: '', size: 10, meta: about('rental', 'e') }
  const id = await jana.call<string>('Orvana_FS_Begin', begin)
  await asked(jana, `/upload/${id}?at=0`, { method: 'PUT', body: 'half' })
  await expect(jana.call('Orvana_FS_Finish', id)).rejects.toMatchObject({ error: 409 })
  await jana.call('Orvana_FS_Abandon', id)
  expect(readdirSync(join(folder, 'files', 'coming'))).toEqual([])
  expect(Papers.find({ name: 'a' }).count()).toBe(0)
})

test('of uploads that are begun and never sent the oldest give way, and another farm’s do not', async () => {
  const [jana, karel] = await Promise.all(
    ['many', 'few'].map(name => server.person(`jana@${name}.cz`, farm(name, 'companyAdmin'))),
  )
  const begin = (who: Client, name: string, meta = about('rental', name)) =>
    who.call<string>('Orvana_FS_Begin', { collection: Papers.name, name, type: '', size: 0, meta })
  const [oldest, next, others] = [await begin(jana!, 'many'), await begin(jana!, 'many'), await begin(karel!, 'few')]
  const meta = about('rental', 'many')
  await Promise.all(Array.from({ length: 999 }, () => begin(jana!, 'many', meta)))
  await expect(jana!.call('Orvana_FS_Finish', oldest)).rejects.toMatchObject({ error: 404 })
  await jana!.call('Orvana_FS_Finish', next)
  await karel!.call('Orvana_FS_Finish', others)
})

test('the files of one farm have a common limit, with those on their way, and what is removed makes room', async () => {
  const before = settings.farmFilesMegabytes
  settings.farmFilesMegabytes = 10 / 1024 / 1024
  try {
    const jana = await server.person('jana@full.cz', { ...farm('full', 'companyAdmin'), ...foundedBefore(60) })
    const karel = await server.person('karel@full.cz', { ...farm('empty', 'companyAdmin'), ...foundedBefore(60) })
    const meta = about('rental', 'full')
    const begin = (size: number) =>
      jana.call<string>('Orvana_FS_Begin', { collection: Papers.name, name: 'a', type: '', size, meta })
    const full = { error: 413, reason: 'common.farmFilesFull' }
    const { _id } = await sent(jana, 'a.txt', 'text/plain', '123456', meta)
    const coming = await begin(4)
    await expect(begin(1)).rejects.toMatchObject(full)
    await sent(karel, 'b.txt', 'text/plain', '123456', about('rental', 'empty'))
    await jana.call('Orvana_FS_Abandon', coming)
    await expect(begin(5)).rejects.toMatchObject(full)
    await jana.call('Orvana_FS_Remove', { collection: Papers.name, ids: [_id] })
    // a farm may keep very many files: none of them is looked at for a new one
    const find = vi.spyOn(Papers.documents, 'find')
    await begin(5)
    expect(find).not.toHaveBeenCalled()
  } finally {
    settings.farmFilesMegabytes = before
    vi.restoreAllMocks()
  }
})

test('when the disk is nearly full nobody may add much, and what is there can be read and deleted', async () => {
  const before = settings.freeDiskMegabytes
  const jana = await server.person('jana@disk.cz', farm('disk', 'companyAdmin'))
  const meta = about('rental', 'disk')
  const file = await sent(jana, 'a.txt', 'text/plain', 'pacht', meta)
  const begin = () =>
    jana.call<string>('Orvana_FS_Begin', { collection: Papers.name, name: 'b', type: '', size: 1, meta })
  const coming = await begin()
  settings.freeDiskMegabytes = Infinity
  try {
    const full = { error: 507, reason: 'common.diskFull' }
    await expect(begin()).rejects.toMatchObject(full)
    const piece = await asked(jana, `/upload/${coming}?at=0`, { method: 'PUT', body: 'b' })
    expect([piece.status, await piece.json()]).toMatchObject([507, full])
    const notes = Array.from({ length: 100 }, () => jana.call(write.name, 'x'.repeat(20_000)))
    const told = await Promise.allSettled(notes)
    expect(told.map(({ status }) => status)).toContain('fulfilled')
    expect(told.at(-1)).toMatchObject({ reason: full })
    expect(await (await asked(jana, Papers.link(file))).text()).toBe('pacht')
    expect(await jana.call('Orvana_FS_Remove', { collection: Papers.name, ids: [file._id] })).toBe(1)
  } finally {
    settings.freeDiskMegabytes = before
  }
  await jana.call(write.name, 'x'.repeat(20_000))
})

test('many uploads at once leave free what is kept free, and those that are refused leave nothing', async () => {
  const jana = await server.person('jana@atonce.cz', farm('atonce', 'companyAdmin'))
  const file = { collection: Papers.name, name: 'a', type: '', size: 2 ** 20, meta: about('rental', 'atonce') }
  const ids = await Promise.all(Array.from({ length: 8 }, () => jana.call<string>('Orvana_FS_Begin', file)))
  disk.free = settings.freeDiskMegabytes + 3
  // as it was last looked at, for all of them
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10_000 })
  try {
    const body = Buffer.alloc(file.size)
    const pieces = await Promise.all(ids.map(id => asked(jana, `/upload/${id}?at=0`, { method: 'PUT', body })))
    const refused = pieces.filter(({ status }) => status === 507)
    expect(refused.length).toBeGreaterThanOrEqual(5)
    expect(readdirSync(join(folder, 'files', 'coming')).filter(id => ids.includes(id))).toHaveLength(8 - refused.length)
  } finally {
    disk.free = 0
    vi.useRealTimers()
  }
})

test('a new farm has room that grows with its age, and all new ones together leave most of the disk', async () => {
  let farms = 0
  const founded = async (daysAgo: number) => {
    const id = `founded${farms++}`
    const client = await server.person(`jana@${id}.cz`, { ...farm(id, 'companyAdmin'), ...foundedBefore(daysAgo) })
    const file = { collection: Papers.name, name: 'a', type: '', meta: about('rental', id) }
    return (megabytes: number) => client.call<string>('Orvana_FS_Begin', { ...file, size: megabytes * 2 ** 20 })
  }
  const full = { error: 413, reason: 'common.newFarmFilesFull' }
  disk.free = 100_000
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 20_000 })
  try {
    const [today, thisMonth, longAgo] = [await founded(0), await founded(15), await founded(60)]
    for (let i = 0; i < 4; i++) await today(240)
    await expect(today(100)).rejects.toMatchObject(full)
    for (let i = 0; i < 40; i++) await thisMonth(250)
    await expect(thisMonth(100)).rejects.toMatchObject(full)
    for (let i = 0; i < 50; i++) await longAgo(250)
    // what others have only announced takes no room
    disk.free = settings.freeDiskMegabytes + 900
    vi.setSystemTime(Date.now() + 10_000)
    const another = await founded(0)
    await another(100)
    await expect(another(100)).rejects.toMatchObject(full)
    await longAgo(100)
  } finally {
    disk.free = 0
    vi.useRealTimers()
  }
})

test('a file hangs only on a record that its sender may change, also when it has arrived', async () => {
  const jana = await server.person('jana@hangs.cz', farm('f', 'companyAdmin'))
  const petr = await server.person('petr@hangs.cz', farm('f', 'real_estates.view'))
  const own = about('rental', 'f')
  const send = (client: Client, meta: FileMeta) => sent(client, 'a.txt', 'text/plain', 'pacht', meta)
  for (const [who, meta, error] of [
    [jana, about('rental', 'g'), 404],
    [jana, { context: 'rental', context_id: 'nowhere' }, 404],
    [jana, { context: 'rental', context_id: { $ne: '' } }, 404],
    [jana, { context: 'rental' }, 404],
    [jana, { ...own, context: 'nothing' }, 601],
    [petr, own, 601],
    [jana, { ...own, note: 'x'.repeat(10_000) }, 501],
  ] as const)
    await expect(send(who, meta as FileMeta), JSON.stringify(meta)).rejects.toMatchObject({ error })
  expect((await send(jana, own)).meta.context_id).toBe(own.context_id)

  const begin = { collection: Papers.name, name: 'late', type: '', size: 0, meta: own }
  const id = await jana.call<string>('Orvana_FS_Begin', begin)
  Records.remove(own.context_id!)
  await expect(jana.call('Orvana_FS_Finish', id)).rejects.toMatchObject({ error: 404 })
  await jana.call('Orvana_FS_Abandon', id)
  expect(Papers.find({ name: 'late' }).count()).toBe(0)
})
