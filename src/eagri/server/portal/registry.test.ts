/*
 * Runs the farm's land import end to end, from client calls through the background jobs to the log
 * and the fields that clients see, with the sample village answering in place of the registry.
 * Jana owns the company and Petr works in it with field rights alone; other people are created
 * inside single tests. The tests share these clients, the company and the stored fields, so they
 * depend on running in the written order: the account saved early on is the one that later updates
 * use. A test that swaps the answers of `thePortal` puts the shared `portal` back at its end, or
 * the next tests would get the altered ones.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import type { CompanyItem } from '../../data/portal/companiesApi.ts'
import type { SoilTests } from '../../data/portalAnswers.ts'
import { startJobs, stopJobs } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import type { LandBlock } from '../../data/landBlocks.ts'
import type { FieldsCheck } from '../../data/landBlocks.ts'
import '../../../fields/server/index.ts'
import '../../../eagri/server/index.ts'
import { hectares } from '../../../core/data/geometry/index.ts'
import { Activities } from '../../../activities/data/activities.ts'
import { Machines } from '../../../machines/data/machines.ts'
import { thePortal } from './connection.ts'
import type { Portal } from './portal.ts'
import { samplePortal } from './samplePortal.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let petr: Client
let company: CompanyItem
let portal: Portal

const account = { username: 'jana', password: 'tajny-klic', subjectId: '1000120022' }

beforeAll(async () => {
  // With a pause of 0 the sample portal skips its wait before each block, so a whole update takes
  // no artificial time.
  portal = samplePortal(0)
  // Put in place before the server and the jobs start, so that nothing can ask another portal
  // first.
  thePortal.use(portal)
  server = await testServer()
  startJobs()
  jana = await server.person('jana@farma.cz')
  // Fills her copy of `users`; the next line reads the company from it and would find nothing
  // otherwise.
  await jana.follow('me')
  const { companyId } = jana.all('users')[0]!
  // Petr joins Jana's company with rights to view and edit fields only, which lets the tests tell
  // what a colleague may do and see.
  petr = await server.person('petr@farma.cz', {
    companyId,
    roles: { [companyId as string]: ['fields.view', 'fields.edit'] },
  })
  await petr.follow('Orvana_Fields_All')
})
afterAll(async () => {
  // The jobs stop first, so that none is still working on a server that is closing.
  stopJobs()
  await server.close()
})

/**
 * A function and not a value, because the profile changes while an update runs and has to be read
 * anew each time.
 */
const profile = () => jana.all('users')[0]!.profile as { counters?: object; badges: Record<string, unknown> }
/**
 * The call returns while the update is still under way; its end shows only when the counters
 * disappear from the profile. Needs `company`, which the account test sets.
 */
async function update(): Promise<void> {
  await jana.call('Orvana_Onboarding_StartEagriUpdate', { _id: company._id })
  await jana.until(() => !profile().counters)
}
/**
 * Keyed by name, so two fields of the same name would count as one in the size checks.
 */
const land = async () => {
  const { fields } = await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})
  return new Map(fields.map(field => [field.name, field]))
}
/**
 * Asks the shared portal and swaps the outline for a ring of one point, which encloses no land.
 * The answer is copied rather than changed.
 */
async function withoutOutline(...asked: Parameters<Portal['block']>) {
  const found = await portal.block(...asked)
  return { ...found, record: { ...found.record, GEOMETRIE: 'POLYGON ((1 1))' } }
}
/**
 * Petr's live copy of the fields, as opposed to `land`, which asks the server on behalf of Jana.
 */
const edited = () => petr.all('Orvana.Fields') as unknown as Field[]
/**
 * Reads the messages of the run that is listed first. The subscription is ended and its lines
 * awaited to vanish, or the next call would mix the lines of two runs.
 */
async function log(): Promise<string[]> {
  const runs = await jana.call<{ created: Date }[]>('AppLogs_AppLogs_GetLastNImports', {})
  const end = await jana.follow('Orvana_AppLogs_Filtered', runs[0]!.created)
  const lines = jana.all('Orvana.AppLogs').map(line => line.message as string)
  end()
  await jana.until(() => !jana.all('Orvana.AppLogs').length)
  return lines
}

test('a wrong account is refused with what is wrong in it', async () => {
  const check = (eagri: object) => jana.call('Orvana_Onboarding_CheckCredentials', { eagri })
  // Each case spoils one value of a good account. The sample portal looks at the user first, then
  // at the key, then at the subject, so each refusal has a single cause.
  await expect(check({ ...account, password: 'neplatny' })).rejects.toMatchObject({ error: 'error.password' })
  await expect(check({ ...account, password: '' })).rejects.toMatchObject({ error: 'error.missingWsKey' })
  // A subject has to be at least four digits, which "x" is not.
  await expect(check({ ...account, subjectId: 'x' })).rejects.toMatchObject({ error: 'error.subjectId' })
  await expect(check({ ...account, username: 'porucha' })).rejects.toMatchObject({ error: 'error.general' })
  await check(account)
})

test('a key is kept, never shown, and stands for itself when its placeholder comes back', async () => {
  // Saving doesn't ask the portal: this account is stored although its key would be refused.
  const saved = await jana.call<{ companies: CompanyItem[] }>('Orvana_User_SaveEagriAccount', {
    name: 'Farma',
    eagri: { ...account, username: 'jana2', password: 'neplatny' },
  })
  company = saved.companies[0]!
  // Looks through both the answer of the call and the user documents sent to the client, the two
  // ways by which a key could leak.
  expect(JSON.stringify([saved, jana.all('users')])).not.toContain('neplatny')
  // the stored key is the refused one, and only it can tell so
  await expect(jana.call('Orvana_Onboarding_CheckCredentials', company)).rejects.toMatchObject({
    error: 'error.password',
  })
  const other = { name: 'Druhá', eagri: account }
  const { companies } = await jana.call<{ companies: CompanyItem[] }>('Orvana_User_SaveEagriAccount', other)
  const second = companies[1]!
  // The second company becomes the primary one, which is why deleting it is refused below while
  // the first one can go.
  await jana.call('Orvana_User_SetPrimary', second._id)
  await jana.call('Orvana_Onboarding_CheckCredentials', { eagri: second.eagri })
  // A rename that sends back the account as the client got it, with the placeholder where the key
  // was.
  await jana.call('Orvana_User_SaveEagriAccount', { ...second, name: 'Přejmenovaná' })
  await jana.call('Orvana_Onboarding_CheckCredentials', second)
  await expect(jana.call('Orvana_User_DeleteCompany', { _id: second._id })).rejects.toThrow()
  expect(await jana.call('Orvana_User_DeleteCompany', { _id: company._id })).toHaveLength(1)
  // From here on `update` runs with the company whose key the portal accepts.
  company = second

  // entered once more by the guide, which knows the account alone
  const again = await jana.call<{ savedCompanyId: string; companies: CompanyItem[] }>('Orvana_User_SaveEagriAccount', {
    eagri: account,
  })
  // The firm is recognised by its account alone, and an entry without a name leaves the name it
  // had.
  expect(again).toMatchObject({ savedCompanyId: second._id, companies: [{ name: 'Přejmenovaná' }] })
  expect(again.companies).toHaveLength(1)

  const third = { _id: undefined, name: 'Třetí', eagri: { ...account, username: 'jiny' } }
  const { savedCompanyId } = await jana.call<{ savedCompanyId: string }>('Orvana_User_SaveEagriAccount', third)
  // Gives the third firm the user name "JANA", which differs from the second firm's "jana" only in
  // case and so counts as the same account.
  const taken = { ...third, _id: savedCompanyId, eagri: { ...account, username: account.username.toUpperCase() } }
  await expect(jana.call('Orvana_User_SaveEagriAccount', taken)).rejects.toMatchObject({ error: 409 })
  // Leaves Jana with one company again, as the later tests expect.
  await jana.call('Orvana_User_DeleteCompany', { _id: savedCompanyId })
})

test('a new firm never takes the place of another one, and one that is entered twice is listed once', async () => {
  const eva = await server.person('dana@farma.cz')
  // Gives back only names and numbers, so that lists can be compared without ids or accounts.
  const save = async (firm: object) => {
    const { companies } = await eva.call<{ companies: CompanyItem[] }>('Orvana_User_SaveEagriAccount', firm)
    return companies.map(({ name, id }) => [name, id])
  }
  const first = { name: 'Statek D', id: '00012343', eagri: account }
  const listed = await save(first)
  // The same account under another name is a conflict, with a number or without one; it must not
  // overwrite the firm that holds it.
  for (const other of [{ name: 'Statek E', id: '66012341' }, { name: 'Statek E' }])
    await expect(save({ ...other, eagri: account })).rejects.toMatchObject({ error: 409 })
  const withoutAccount = { name: 'Statek F', id: '77012348' }
  const both = [...listed, ['Statek F', '77012348']]
  expect(await save(withoutAccount)).toEqual(both)
  // Four ways to enter a known firm again: unchanged, with its number short of the leading zeros
  // (12343 for 00012343), by the account alone, and by the number alone.
  for (const again of [first, { ...first, id: '12343' }, { eagri: account }, withoutAccount]) {
    const now = await save(again)
    expect(now.map(([name]) => name)).toEqual(both.map(([name]) => name))
  }
  // A known number with a new user name changes the account of that firm and adds no other.
  expect(await save({ ...first, eagri: { ...account, username: 'dana' } })).toEqual(both)
})

test("whoever records a first thing, the step is marked for each of the farm's people", async () => {
  const { companyId } = jana.all('users')[0]!
  // The rows carry Petr's user id but Jana's company, so a badge in her profile can only come
  // through the farm.
  const owner = { user_id: petr.userId!, company_id: companyId as string }
  Machines.insert({ name: 'Zetor', ...owner })
  // its GPS unit proposes a work, which nobody has written down yet
  const [from_date, to_date] = [new Date(2026, 4, 1, 8), new Date(2026, 4, 1, 9)]
  Activities.insert({ activity_type: 'tilling', from_date, to_date, is_not_confirmed: true, ...owner } as never)
  await jana.call('Orvana_Onboarding_GetBasicInfo')
  await jana.until(() => !!profile().badges.first_machine)
  // Checked only after the machine's badge has arrived; before that, a missing badge would prove
  // nothing.
  expect(profile().badges).not.toHaveProperty('first_activity')
})

test('an update brings the land, and once more only what has changed', async () => {
  await update()
  const before = await land()
  expect(before.size).toBe(14)
  // The size the registry states and the area of the drawn outline have to agree to within 0.005
  // ha.
  for (const { size, polygon } of before.values()) expect(hectares(polygon)).toBeCloseTo(size!, 2)
  await petr.until(() => petr.all('Orvana.Fields').length === 14)
  expect(profile().badges).toMatchObject({ eagri_credentials: true, first_field_imported: true })
  expect(await log()).toHaveLength(16)

  // Petr draws one field anew, divides another and renames a third
  const [drawn, divided, renamed] = ['Rovina', 'Kamenice', 'Panské'].map(name => before.get(name)!)
  // The ring ends at its first point, as GeoJSON demands. The triangle is about 145 m by 222 m, so
  // roughly 1.6 ha.
  const ring = [
    [15.6, 49.4],
    [15.602, 49.4],
    [15.602, 49.402],
    [15.6, 49.4],
  ]
  const triangle = { type: 'Polygon', coordinates: [ring] }
  await petr.call('Orvana_Fields_UpdateFieldGeometryPath', { _id: drawn!._id, polygon: triangle })
  await petr.call('Orvana_Fields_UpdateFieldName', { _id: renamed!._id, name: 'Panské dolní' })
  const { ZKOD: code, CTVEREC: square } = divided!.land_area!
  const half = { name: 'Půlka', size: divided!.size! / 2 }
  // The first half keeps the id of the divided field and the second has none, so the list changes
  // one field and adds one: 14 become 15.
  const fields = [{ ...divided, size: half.size }, half]
  await petr.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, fields })

  // Taken after Petr's changes and before the update, so the comparison below shows that the
  // update undoes none of them.
  const edited = await land()
  await update()
  expect(await land()).toEqual(edited)
  expect(edited.size).toBe(15)
  expect((await log()).filter(line => !line.endsWith('log.unchanged'))).toHaveLength(2)

  // the registry moves a boundary, gives one record that is no land, and a block to somebody else
  thePortal.use({
    ...portal,
    // Leaves the block of Nivy out of the list, as if it belonged to someone else now.
    blockIds: async asked => (await portal.blockIds(asked)).filter(id => id !== before.get('Nivy')!.land_area!.IDDPB),
    async block(asked, id) {
      const found = await portal.block(asked, id)
      // Matched by the registry's own names, so the field Petr calls "Panské dolní" is still
      // "Panské" here. Changing the answer in place is harmless, as the sample portal builds a new
      // record for each request.
      if (['Panské', 'Rovina'].includes(found.name!)) found.record.VYMERA = '99.5'
      if (found.name === 'Malé díly') found.record.GEOMETRIE = 'POLYGON ((1 1))'
      return found
    },
  })
  await update()
  const after = await land()
  // Renaming doesn't cut a field off from the registry: it keeps Petr's name and takes the new
  // size.
  expect(after.get('Panské dolní')!.size).toBe(99.5)
  // Four reasons to leave a field alone: drawn by hand, divided, given without a usable outline,
  // and gone from the list.
  for (const name of ['Rovina', 'Kamenice', 'Malé díly', 'Nivy']) expect(after.get(name)).toEqual(edited.get(name))
  expect((await log()).filter(line => line.endsWith('log.failed'))).toHaveLength(1)
  const { landAreas } = await jana.call<{ landAreas: LandBlock[] }>('Orvana_EagriLandAreas_GetLandAreasFiltered', {})
  // One fewer than the 14 blocks, since Nivy is no longer listed.
  expect(landAreas).toHaveLength(13)
  const check = { eagriUserName: '-1', validIn: new Date() }
  const { mismatchFields } = await petr.call<FieldsCheck>('Orvana_EagriLandAreas_CheckFields', check)
  expect(mismatchFields.map(({ fields }) => fields[0]?.name)).toEqual(['Rovina'])
  thePortal.use(portal)
})

test('what the farmer has ended or archived stays so, and the last line counts what was left out', async () => {
  // all blocks are on his list again
  await update()
  const [ended, archived] = ['Rovina', 'Nivy'].map(name => [...edited()].find(field => field.name === name)!)
  await petr.call('Orvana_Fields_UpdateFieldValidity', {
    _id: ended!._id,
    valid_from: ended!.valid_from,
    valid_to: new Date(Date.now() - 1000),
  })
  await petr.call('Orvana_Fields_ArchiveField', { _id: archived!._id })
  const before = await land()
  thePortal.use({
    ...portal,
    async block(asked, id) {
      const found = await portal.block(asked, id)
      if (found.name === 'Panské') found.record.GEOMETRIE = 'POLYGON ((1 1))'
      return found
    },
  })
  await update()
  // Neither the ended nor the archived field comes back, and the one whose outline is unusable
  // stays as it was.
  expect(await land()).toEqual(before)
  const lines = await log()
  expect(lines.filter(line => line.endsWith('log.fieldGone'))).toHaveLength(2)
  expect(lines.at(-1)).toBe('eagri.update.log.done eagri.update.leftOut')
  thePortal.use(portal)
  for (const { _id, valid_from } of [ended!, archived!]) {
    // Undoes both changes on both fields; the validity is sent without an end, so later tests find
    // the land open again.
    await petr.call('Orvana_Fields_UnArchiveField', { _id })
    await petr.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
  }
})

// Each row gives the wording of the title, a person of its own, the last part of the expected
// message key and the way in which the block fails.
test.each([
  ['didn’t answer', 'eva@farma.cz', 'missing', () => Promise.reject(new Error('no answer'))],
  ['has no outline in the registry', 'ema@farma.cz', 'unbounded', withoutOutline],
])('of a new block that %s the farmer is told what helps', async (_, mail, told, fail) => {
  const eva = await server.person(mail)
  await eva.follow('me')
  await eva.call('Orvana_User_SaveEagriAccount', { eagri: account })
  let first = true
  thePortal.use({
    ...portal,
    async block(asked, id) {
      // Only the first block asked for fails; the others get normal answers, so the update runs to
      // its end and can report what was left out.
      if (!first) return portal.block(asked, id)
      first = false
      return fail(asked, id)
    },
  })
  await eva.call('Orvana_Onboarding_StartEagriUpdate', {})
  await eva.until(() => !(eva.all('users')[0]!.profile as { counters?: object }).counters)
  thePortal.use(portal)
  // a customer's land that is loaded by hand later is no part of the update
  const [customer] = await eva.call<{ IDUZIVATELE: string }[]>('Orvana_PublicLpis_Search', 'benes')
  // Done after the update, to show that the last import in the log is still the update with its
  // hint.
  await eva.call('Orvana_PublicLpis_ImportUserLandAreas', customer!.IDUZIVATELE)
  await eva.follow('Orvana_AppLogs_LastImport')
  expect(eva.all('Orvana.AppLogs').at(-1)).toMatchObject({ message: `eagri.update.log.done eagri.update.${told}` })
})

test('an update can be stopped, and only one runs at a time, whoever of the farm starts and stops it', async () => {
  // Does nothing until the portal is asked for the list; from then on it releases that answer.
  let goOn = () => {}
  thePortal.use({
    ...portal,
    blockIds: () => new Promise(resolve => (goOn = () => resolve([]))),
  })
  await jana.call('Orvana_Onboarding_StartEagriUpdate', {})
  // The first update hangs on its unanswered list, so it is certain to be running when both people
  // try to start another.
  for (const person of [jana, petr])
    await expect(person.call('Orvana_Onboarding_StartEagriUpdate', {})).rejects.toMatchObject({ error: 409 })
  await petr.follow('Orvana_Companies_UserCompany')
  await petr.follow('Orvana_AppLogs_LastImport')
  // Jana's profile as Petr's client has it, which shows that progress reaches colleagues too.
  const seen = () => petr.all('users').find(({ _id }) => _id === jana.userId)?.profile as { counters?: object }
  expect(seen().counters).toBeDefined()
  expect(petr.all('Orvana.AppLogs').length).toBeGreaterThan(0)
  await petr.call('Orvana_Onboarding_StopEagriUpdate')
  await jana.until(() => !profile().counters)
  // The list arrives after the stop, and empty at that; it must neither revive the update nor take
  // any fields away.
  goOn()
  expect(await jana.call('Orvana_Onboarding_GetBasicInfo')).toEqual({ fieldsCnt: 16, updateInProgress: false })
  thePortal.use(portal)
})

test('an update that a restart has cut off goes on where it was', async () => {
  const asked: string[] = []
  let cut = () => {}
  const reached = new Promise<void>(resolve => (cut = resolve))
  let answerLate = () => {}
  thePortal.use({
    ...portal,
    block(account, id) {
      asked.push(id)
      // The fourth request is held back, so the stop falls amid a block while earlier ones are
      // already answered.
      if (asked.length !== 4) return portal.block(account, id)
      cut()
      return new Promise(resolve => (answerLate = () => resolve(portal.block(account, id))))
    },
  })
  await jana.call('Orvana_Onboarding_StartEagriUpdate', {})
  await reached
  stopJobs()
  answerLate()
  // Gives the late answer one turn of the event loop to be dealt with while the jobs are stopped.
  await new Promise(setImmediate)
  expect(profile().counters).toBeDefined()
  startJobs()
  await jana.until(() => !profile().counters)
  // only the one that was on its way is asked for again
  expect(asked).toHaveLength(15)
  // 15 requests for 14 different ids mean that exactly one was repeated; blocks answered before
  // the stop were not fetched again.
  expect(new Set(asked).size).toBe(14)
  thePortal.use(portal)
})

test('a colleague sees the tests of the farm’s own soil, and a farm without an account none', async () => {
  const blocks = async (person: Client) => {
    const { item } = await person.call<SoilTests>('Orvana_Eagri_GetAzzpPoints')
    return item.ZAVAZEK.PUDNIBLOK.map(({ IDDPB }) => IDDPB)
  }
  const own = await blocks(jana)
  // Without this, two empty lists would pass the comparison with Petr's.
  expect(own.length).toBeGreaterThan(0)
  expect(await blocks(petr)).toEqual(own)
  const stranger = await server.person('cizi@farma.cz')
  await expect(blocks(stranger)).rejects.toMatchObject({ reason: 'eagri.update.noAccount' })
})

test('a farm without an account loads its own land, also what it took for a customer’s at first', async () => {
  const eva = await server.person('hana@farma.cz')
  // Typed without diacritics: the sample search strips them from both sides and ignores case, so
  // "benes" finds "Beneš".
  const search = () => eva.call<{ IDUZIVATELE: string; isOwn: boolean }[]>('Orvana_PublicLpis_Search', 'benes')
  const take = (...asked: unknown[]) => eva.call('Orvana_PublicLpis_ImportUserLandAreas', ...asked)
  const customers = () => eva.call<unknown[]>('Orvana_Fields_GetCustomersCid')
  const [found] = await search()
  expect(found!.isOwn).toBe(false)
  // Without the second argument the land is taken as a customer's; with `true`, further down, as
  // the farm's own.
  await take(found!.IDUZIVATELE)
  expect([await customers(), await search()]).toMatchObject([[{ name: 'Karel Beneš' }], [{ isOwn: false }]])

  // what no longer follows the registry is the farm's own all the same
  const { fields } = await eva.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})
  // One field stops following the registry, yet it has to move with the rest, or the customer
  // would still be listed.
  await eva.call('Orvana_Fields_ChangeCanUpdate', { _id: fields[0]!._id, can_update: false })
  await take(found!.IDUZIVATELE, true)
  expect([await customers(), await search()]).toMatchObject([[], [{ isOwn: true }]])
})

test('a farm without an account is told which of its land the register has no more', async () => {
  const eva = await server.person('olga@farma.cz')
  const [found] = await eva.call<{ IDUZIVATELE: string }[]>('Orvana_PublicLpis_Search', 'benes')
  const take = () => eva.call('Orvana_PublicLpis_ImportUserLandAreas', found!.IDUZIVATELE, true)
  expect(await take()).not.toHaveProperty('lost')
  // Splits off the first block, so that the later answers can leave out just that one.
  const [gone, ...blocks] = (await portal.blocksOf(found!.IDUZIVATELE)).blocks
  const field = Fields.findOne({ user_id: eva.userId, 'land_area.IDDPB': gone!.record.IDDPB })!._id
  // A partial answer says nothing about blocks that are missing from it, so none may be reported
  // as lost.
  thePortal.use({ ...portal, blocksOf: () => Promise.resolve({ blocks, isPartial: true }) })
  expect(await take()).not.toHaveProperty('lost')
  thePortal.use({ ...portal, blocksOf: () => Promise.resolve({ blocks }) })
  // The same list without the partial mark is taken as complete, and the field on the missing
  // block is named.
  expect(await take()).toMatchObject({ lost: [{ field, mend: 'end' }] })
  thePortal.use(portal)
})

test('a farm is known in the public register by its number', async () => {
  const eva = await server.person('ida@farma.cz')
  // A name and a number without any account are enough for the search to mark the farm as its own.
  await eva.call('Orvana_User_SaveEagriAccount', { name: 'Beneš', id: '76543218' })
  const found = await eva.call<{ IDUZIVATELE: string }[]>('Orvana_PublicLpis_Search', 'benes')
  expect(found).toMatchObject([{ isOwn: true }])
  // what was typed before has no outline that would tell whether it is the same land
  await eva.call('Orvana_Fields_CreateField', { name: 'U dubu', size: 1, valid_from: new Date(), land_area: {} })
  const came = await eva.call('Orvana_PublicLpis_ImportUserLandAreas', found[0]!.IDUZIVATELE, true)
  // The size is written the Czech way, with a decimal comma and a no-break space before the unit.
  expect(came).toMatchObject({ typed: 'U dubu (1,00\u00a0ha)' })
})

test('customers are found in the public register and come with their land', async () => {
  const [found] = await jana.call<{ IDUZIVATELE: string }[]>('Orvana_PublicLpis_Search', 'zemedelske')
  const came = await jana.call('Orvana_PublicLpis_ImportUserLandAreas', found!.IDUZIVATELE)
  // Compared as a whole, so a `lost` or `typed` entry on a customer's import would fail here.
  expect(came).toEqual({ number: 12, area: 151.58, leftOut: 0, isPartial: false })
  expect(await jana.call('Orvana_Fields_GetCustomersCid')).toEqual([
    { name: 'Zemědělské družstvo Dolní Lhota', cid: '12345679' },
  ])
})
