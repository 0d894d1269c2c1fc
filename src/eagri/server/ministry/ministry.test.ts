import { mkdtempSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import { hectares } from '../../../core/data/geometry/index.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import '../../../fields/server/index.ts'
import { asUser, registerDate, settings, startJobs, stopJobs } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import { EagriLandAreas, type LandBlock } from '../../data/landBlocks.ts'
import type { SoilTests } from '../../data/portalAnswers.ts'
import { ring, startMinistry, type Trouble } from '../../testing/ministry.ts'
import { fetchRegisters } from '../codeLists/fetching.ts'
import '../index.ts'
import { askMinistry } from './client.ts'
import { bodyOf, tokenFor } from './envelope.ts'
import { ownLand } from './ownLand.ts'

const folder = mkdtempSync(join(tmpdir(), 'ministry-'))
let ministry: Awaited<ReturnType<typeof startMinistry>>
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client

beforeAll(async () => {
  ministry = await startMinistry()
  // Has to come before the jobs start, since they ask this host for the registers and write them
  // below this folder.
  Object.assign(settings, { eagriHost: ministry.url, dataDir: folder })
  server = await testServer()
  settings.registers = undefined
  startJobs()
  // the troubles of the tests are for nobody else
  await vi.waitFor(() => expect(registerDate('protections.json')).toBeDefined(), 20_000)
  jana = await server.person('jana@farma.cz')
  await jana.follow('me')
})
// A question that fails twice is logged by the client, and many tests bring that about on purpose.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))
afterAll(async () => {
  // The jobs stop before the folder goes, or one of them could still write into it.
  stopJobs()
  await server.close()
  ministry.close()
  rmSync(folder, { recursive: true })
})

test('a question is written and signed as the ministry’s own example', () => {
  const account = { username: '99vzor', key: 'vzorovy-klic', subjectId: '1000000001' }
  // In March the farm's clock is one hour ahead: 07:00Z is written as 08:00, which read as UTC
  // lies 60 minutes later, hence +01:00.
  const at = new Date('2026-03-10T07:00:00Z')
  const body = bodyOf('LPI_GKN01B', { GETDATA: '0' }, account, at, 'farm-1')
  // The whole text is compared because the token is a hash of it: one more blank or another order
  // of attributes would give another signature.
  expect(body).toBe(
    '<SOAP:Body xmlns:SOAP="http://schemas.xmlsoap.org/soap/envelope/"><vOKO:Request xmlns:vOKO="http://www.pds.eu/vOKO/v0200" vOKOid="LPI_GKN01B"><vOKO:UIDkey addressAD="default" certificateOwner="#NEDEF" certificateSN="#NEDEF" dn="cn=99vzor,cn=Farmar,cn=Users,o=mze,c=cz" userID="99vzor"></vOKO:UIDkey><vOKO:TimeStamp type="base">2026-03-10T08:00:00+01:00</vOKO:TimeStamp><vOKO:AppInfo><vOKO:AppModule id="farm" version="1"></vOKO:AppModule></vOKO:AppInfo><vOKO:RequestHeader><vOKO:RequestID>farm-1</vOKO:RequestID><vOKO:Subject subjectID="1000000001"></vOKO:Subject><vOKO:RequestType code=""></vOKO:RequestType></vOKO:RequestHeader><vOKO:RequestContent><lpi:Request xmlns:lpi="http://sitewell.cz/lpis/schemas/LPI_GKN01B"><lpi:GETDATA>0</lpi:GETDATA></lpi:Request></vOKO:RequestContent></vOKO:Request></SOAP:Body>',
  )
  // SHA-512 over the body followed by the raw bytes of the key's SHA-1, not by their hexadecimal
  // form. Its 64 bytes make 88 characters of base64.
  expect(tokenFor(body, account.key)).toBe(
    '78xPP0CFEjbgGYSb4iMeNstl8kZufpu7GkS2N2ZjNHs5uE4se6jHYePydD12Z8pIIkcptxT21PrDghj43mAxUw==',
  )
})

// The name stands in two attributes of the signed body, dn and userID, so its "&" must be escaped
// for the question to be read at all and fail as a wrong login.
test.each([
  ['no name', { username: '' }, 'error.username'],
  ['no key', { key: '' }, 'error.missingWsKey'],
  ['a subject with letters', { subjectId: '10 a' }, 'error.subjectId'],
  ['another key', { key: 'jiny' }, 'error.password'],
  ['another name, with a mark that XML has a meaning for', { username: 'novak & syn' }, 'error.password'],
  ['a subject that the register doesn’t know', { subjectId: '1000000002' }, 'error.subjectId'],
])('an account with %s is refused', async (_, wrong, error) => {
  await expect(ownLand.check({ ...ministry.account, ...wrong })).rejects.toMatchObject({ error })
})

test.each<Trouble>(['lost', 'cut', 'down', 'fault'])(
  'of an answer that was %s a second one helps, and no third',
  async trouble => {
    ministry.troubles.push(trouble)
    await ownLand.check(ministry.account)
    // A check asks one question and the client tries it twice, so two troubles use up both tries.
    // A third try would find the queue empty and succeed, and the check would not fail.
    ministry.troubles.push(trouble, trouble)
    await expect(ownLand.check(ministry.account)).rejects.toMatchObject({ error: 'error.general' })
    expect(ministry.troubles).toEqual([])
  },
)

test('an outage that is told as a refusal says nothing of the account', async () => {
  // One trouble is enough, as a refusal is not asked again. The check must still tell it from a
  // wrong name or key.
  ministry.troubles.push('closed')
  await expect(ownLand.check(ministry.account)).rejects.toMatchObject({ error: 'error.general' })
})

test('one block that breaks the service doesn’t end an update', async () => {
  // Two, because a single one would be made good by the second try.
  ministry.troubles.push('down', 'down')
  const answer = ownLand.block(ministry.account, ministry.blocks[0]!.id)
  await expect(answer).rejects.toMatchObject({ error: 502, reason: 'eagri.update.registrySilent' })
})

test('a ministry that doesn’t answer is not waited for without end', async () => {
  ministry.troubles.push('silent', 'silent')
  // The 50 milliseconds hold for one try, so the failure comes after about 100 instead of two
  // minutes.
  const answer = askMinistry('LPI_GKN01B', { GETDATA: '0' }, ministry.account, 50)
  await expect(answer).rejects.toMatchObject({ error: 'error.general' })
})

/**
 * Runs one update to its end and gives the message of its log. The counters in the profile are
 * gone once it is over, and only then is the last log followed.
 */
async function update(): Promise<string> {
  await jana.call('Orvana_Onboarding_StartEagriUpdate', {})
  await jana.until(() => !(jana.all('users')[0]!.profile as { counters?: object }).counters)
  const end = await jana.follow('Orvana_AppLogs_Last')
  const { message } = jana.all('Orvana.AppLogs')[0]!
  end()
  return message as string
}
/**
 * Keyed by name, so two fields of one name would count as one.
 */
const fields = async () => {
  const { fields } = await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})
  return new Map(fields.map(field => [field.name, field]))
}
const blocks = async () => {
  const found = await jana.call<{ landAreas: LandBlock[] }>('Orvana_EagriLandAreas_GetLandAreasFiltered', {})
  return found.landAreas.map(({ land_area }) => land_area!.IDDPB).sort()
}

test('a new farm gets its land, and a block that was refused at the next try', async () => {
  const { username, key: password, subjectId } = ministry.account
  await jana.call('Orvana_User_SaveEagriAccount', { name: 'Novák', eagri: { username, password, subjectId } })
  const [first, , third] = ministry.blocks
  third!.refused = 'Na bloku probíhá řízení'
  expect(await update()).toBe('eagri.update.log.done eagri.update.missing')
  delete third!.refused
  expect(await update()).toBe('eagri.update.log.done')
  expect(ministry.asked.filter(service => service === 'LPI_GDP11B')).toHaveLength(2)

  const land = await fields()
  // A block takes its name from its parcel only if it has a single one; the block with several
  // goes by its district.
  expect([...land.keys()].sort()).toEqual(['Horní Lhota 1002/1', 'Pod lesem', 'Za humny'])
  const [whole, parted] = [land.get('Za humny')!, land.get('Horní Lhota 1002/1')!]
  expect(hectares(whole.polygon!)).toBeCloseTo(6, 1)
  // the register's first part has a pond in it
  expect(parted.polygon!.coordinates.map(rings => rings.length)).toEqual([2, 1])
  expect(hectares(parted.polygon!)).toBeCloseTo(11.5, 1)
  const cropsOf = ({ _id }: Field) => FieldCrops.find({ land_area_id: _id }).map(({ crop_id }) => crop_id)
  // nobody knows where one of its two crops ends
  expect([whole, parted].map(cropsOf)).toEqual([['105'], []])
  // The null is an end that the register gives as open, and the plain "&" shows that entities are
  // decoded.
  expect(Fields.findOne(whole._id)!.land_area).toMatchObject({
    IDDPB: first!.id,
    STAV: 'UCINNY',
    PLATNOSTDO: null,
    UZIVATEL: { OBCHODNIJMENO: 'Novák & syn' },
    district: { KUNAZEV: 'Horní Lhota' },
  })

  const { item } = await jana.call<SoilTests>('Orvana_Eagri_GetAzzpPoints')
  const [tested] = item.ZAVAZEK.PUDNIBLOK
  expect(tested).toMatchObject({ IDDPB: first!.id, AZPBOD: [{ DRUHPUDY: 'S' }] })
  const { lat, lng } = tested!.AZPBOD[0]!.geometry
  const [[corner]] = whole.polygon!.coordinates as [[[number, number]]]
  // Coordinates hold longitude first, so corner[1] is the latitude. Swapped axes would be off by
  // tens of degrees, far beyond 0.01.
  expect([lat - corner[1], lng - corner[0]].map(Math.abs).every(distance => distance < 0.01)).toBe(true)
})

test('a block that has another id the next day is the same place', async () => {
  const before = await fields()
  const [first, second, third] = ministry.blocks
  // 200 by 250 metres are 50,000 square metres, the 5 hectares that the field must show
  // afterwards.
  Object.assign(first!, { id: '9000000011', hectares: '5.00', outline: `POLYGON (${ring(0, 0, 200, 250)})` })
  // One point makes no outline, so this block arrives under its new id without a readable shape,
  // while the third is refused and keeps its old id.
  Object.assign(second!, { id: '9000000012', outline: 'POLYGON ((1 1))' })
  Object.assign(third!, { id: '9000000013', refused: 'Na bloku probíhá řízení' })
  await update()
  const after = await fields()
  expect([...after.keys()]).toEqual([...before.keys()])
  const changed = after.get('Za humny')!
  expect([changed._id, changed.size]).toEqual([before.get('Za humny')!._id, 5])
  // what could not be read is neither lost nor doubled
  expect(await blocks()).toEqual(['9000000003', '9000000011', '9000000012'])
  delete third!.refused
  // The second ring lies within the first and is a hole in it.
  second!.outline = `POLYGON (${ring(300, 0, 300, 300)}, ${ring(400, 100, 100, 50)})`
  await update()
  expect(await blocks()).toEqual(['9000000011', '9000000012', '9000000013'])
  expect((await fields()).size).toBe(3)
})

test('on the day of a change the new state of a block counts, whichever comes first', async () => {
  const [first] = ministry.blocks
  // The older version is put last, so code that lets the later entry win would return its id.
  ministry.blocks.push({ ...first!, id: '9000000001', since: '2018-01-01', hectares: '6.00' })
  const ids = await asUser(jana.userId, () => ownLand.blockIds(ministry.account))
  // Taken out again before the comparison, which then expects just the three current ids.
  ministry.blocks.pop()
  expect(ids).toEqual(expect.arrayContaining(ministry.blocks.map(({ id }) => id)))
  expect(ids).toHaveLength(3)
})

test('an empty answer takes neither the farm’s land nor the parcels under it', async () => {
  const parcels = () => EagriLandAreas.find({ user_id: jana.userId }).map(({ kn }) => kn)
  const [land, under] = [await blocks(), parcels()]
  // Without this the comparison at the end would also pass for a farm that never had parcels.
  expect(JSON.stringify(under)).toContain('"PARCISLO":"120"')
  // its list is asked for after the account has been checked
  ministry.troubles.push(undefined, 'unknown')
  expect(await update()).toBe('eagri.update.log.broken')
  expect(await blocks()).toEqual(land)
  // the parcels are asked for after the first block
  ministry.troubles.push(undefined, undefined, undefined, 'unknown')
  expect(await update()).toBe('eagri.update.log.done')
  expect(parcels()).toEqual(under)
})

test('while the ministry is silent the farmer’s other questions are answered', async () => {
  ministry.troubles.push('silent')
  const tests = jana.call('Orvana_Eagri_GetAzzpPoints').catch(() => 'ended')
  // An empty queue shows that the silent question has reached the ministry; only then does the
  // race mean anything.
  await vi.waitFor(() => expect(ministry.troubles).toEqual([]))
  expect(await Promise.race([tests, fields()])).toBeInstanceOf(Map)
})

test('the registers come into the data folder once a week, and a failed fetch leaves them as they are', async () => {
  const file = (register: string) => join(folder, 'registers', `${register}.json`)
  const read = (register: string) => JSON.parse(readFileSync(file(register), 'utf8')) as unknown
  const products = [
    { _id: '5', OJP: 'První', ROZHODNUTI: [{ EKO: false }] },
    { _id: '9', OJP: 'Druhý', ROZHODNUTI: [{ EKO: true }] },
  ]
  await vi.waitFor(() => expect(read('protections')).toMatchObject(products))
  expect(read('crops')).toHaveLength(2)
  // Values stay text, so the code keeps its leading zeros.
  expect(read('fertilizers')).toMatchObject([{ ID: '0071', NAZ: 'Ledek & síra', NS: [{ KOEF: '60' }] }])

  ministry.asked.length = 0
  // A file date of 1970 makes this register alone due; the others are fresh and are not asked for.
  utimesSync(file('protections'), 0, 0)
  // its first part comes, and the second doesn't
  ministry.troubles.push(undefined, 'down', 'down')
  await fetchRegisters()
  // One question for the first part and two tries for the second. The file is left untouched, so
  // no half register replaces a whole one.
  expect(ministry.asked).toEqual(['EPH_GCP01E', 'EPH_GCP01E', 'EPH_GCP01E'])
  expect(read('protections')).toMatchObject(products)
})
