/*
 * Uploads CSV files to the import route of a test server and checks both the counts in the answer
 * and the list that results. Most cases turn on what a file has said before, kept in import_hash,
 * against what the farm has written by hand since. The tests share one server and three people,
 * and each makes lists of its own.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { addTexts, Users } from '../../platform/data.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { EnumerationValues } from '../data/enumerations.ts'
import type { Imported } from '../data/importing.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/** The farm's administrator, a driver of his, and the owner of another farm. */
let jana: Client, petr: Client, karel: Client
beforeAll(async () => {
  // columns of a file are known by what people call them
  addTexts('cs', texts)
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const farm = Users.findOne(jana.userId)!.companyId!
  petr = await server.person('petr@farma.cz', { companyId: farm, roles: { [farm]: ['activities.view'] } })
  karel = await server.person('karel@statek.cz')
})
afterAll(() => server.close())

const call = <R = { _id: string }>(by: Client, method: string, asked: object) =>
  by.call<R>(`Orvana_CustomAttributes_${method}`, asked)
/**
 * The name of a list must be new within the farm, and all lists here are jana's. The running
 * number makes `Mzdy 0` and `Hodnoty 1` of them, so no test gets a 409 for another's name.
 */
let lists = 0
const newList = (name: string, adapter: string) =>
  call(jana, 'SaveEnumeration', { name: `${name} ${lists++}`, adapter, label: ['name'] }).then(({ _id }) => _id)
interface Value {
  _id: string
  name: string
}
/**
 * Expectations below rely on the order by name and on all values coming in one page.
 */
async function found(enumeration_id: string, by = jana): Promise<Value[]> {
  const all = { page: 0, itemsPerPage: -1, sortBy: ['name'], sortDesc: [false], totalItems: 0 }
  return (await call<{ items: Value[] }>(by, 'FindEnumerationValuesByFilters', { ...all, enumeration_id })).items
}
const names = async (list: string) => (await found(list)).map(({ name }) => name)

/**
 * Sends the form with the sender's token and puts the status beside the fields of the answer, so
 * that one match checks both. Bytes are sent as they are, which lets a test choose the encoding.
 */
async function upload(by: Client, list: string, text: string | Uint8Array) {
  const body = new FormData()
  body.append('enumerationFile', new Blob([text as BlobPart]), 'enumeration.csv')
  body.append('enumerationId', list)
  const headers = { authorization: `Bearer ${by.token}` }
  const address = `http://127.0.0.1:${server.port}/custom-attributes/enumerations/import`
  const answer = await fetch(address, { method: 'POST', headers, body })
  return { status: answer.status, ...((await answer.json()) as Imported & { reason?: string }) }
}

test('a file is taken in row by row, and the same file twice changes nothing', async () => {
  const list = await newList('Mzdy', 'ekosoftWagesTypes')
  const file = '101;Časová;210,50;hodiny\n102;Úkolová;;kusy\n103;Denní;1600;dny\n101;Znovu;1;dny\n'

  expect(await upload(jana, list, file)).toMatchObject({
    status: 200,
    added: 2,
    changed: 0,
    same: 0,
    refused: [{ line: 2 }, { line: 4, reason: expect.stringContaining('1') }],
  })
  const [first, second] = await found(list)
  expect([first, second]).toMatchObject([{ internal_id: '101', rate: 210.5 }, { internal_id: '103' }])
  // a colleague chooses a kind of wage, and learns nothing of what it pays
  expect((await found(list, petr))[0]).not.toHaveProperty('rate')

  // what the farm has written since stays as long as the accounting says the same
  const own = { internal_id: '101', rate: 210.5, multiplication: 'hodiny', name: 'Časová mzda' }
  // Only the name differs from what the file said. The next import compares its line with
  // import_hash and not with this name, so it finds nothing new.
  await call(jana, 'SaveEnumerationValue', { ...first, enumeration_id: list, ...own })
  expect(await upload(jana, list, file)).toMatchObject({ added: 0, changed: 0, same: 2 })
  expect(await found(list)).toMatchObject([own, {}])

  // columns in another order, from a program that writes the code page of Windows
  const named = Buffer.from(
    'N\xE1zev;\xC8\xEDslo;Sazba (K\xE8);Mzda se po\xE8\xEDt\xE1 z\n\xC8asov\xE1;101;;dny',
    'latin1',
  )
  // New in this line are the empty rate and `dny`, so the rate goes and the multiplication
  // changes. `Časová` was said before, so the farm's `Časová mzda` stays.
  expect(await upload(jana, list, named)).toMatchObject({ added: 0, changed: 1, refused: [] })
  expect((await found(list))[0]).toMatchObject({ _id: first!._id, name: 'Časová mzda', multiplication: 'dny' })
  expect((await found(list))[0]).not.toHaveProperty('rate')

  expect(await upload(jana, list, 'Číslo;Poznámka\n1;x')).toMatchObject({
    status: 400,
    reason: expect.stringContaining('Název'),
  })
  // The only line is refused, so added, changed, same and removed sum to 0, which the route
  // answers with 422.
  expect(await upload(jana, list, '104;;;')).toMatchObject({ status: 422, refused: [{ line: 1 }] })
  // petr has no right to edit lists and is stopped before the file is read. karel may edit those
  // of his own farm, but this one isn't found among them.
  expect(await upload(petr, list, file)).toMatchObject({ status: 403 })
  expect(await upload(karel, list, file)).toMatchObject({ status: 404 })
})

const wage = { internal_id: '1', name: 'Denní', rate: 1600, multiplication: 'dny' }
const shift = { name: 'ranní', value: 'od 6 hodin' }
test.each([
  ['rate of pay', 'ekosoftWagesTypes', wage, 'Číslo;Název;Mzda se počítá z\n1;Časová;hodiny', 'Časová'],
  ['description', 'default', shift, 'ranní\nnoční', 'ranní'],
])('a %s of which the file has no column stays', async (_, adapter, stored, file, name) => {
  const list = await newList('Hodnoty', adapter)
  const { _id } = await call(jana, 'SaveEnumerationValue', { enumeration_id: list, ...stored })
  await upload(jana, list, file)
  // The file of wages does have a column for multiplication and changes `dny` to `hodiny`, so that
  // field isn't expected to stay. A shift has no such field and loses nothing here.
  const { multiplication: __, ...kept } = stored as typeof wage
  expect((await found(list)).find(value => value._id === _id)).toMatchObject({ ...kept, name })
})

const professions = '1;Agronom\n2;Traktorista\n3;Skladník'
/**
 * Leaves a list in which number 2 was imported and then deleted. Its record still holds the
 * import_hash, on which the tests that call this rest.
 */
async function importedProfessions() {
  const list = await newList('Profese', 'ekosoftProfessions')
  await upload(jana, list, professions)
  const driver = (await found(list)).find(({ name }) => name === 'Traktorista')!
  await call(jana, 'DeleteEnumerationValue', { _id: driver._id, enumeration_id: list })
  return list
}

test('a long file comes in portions, between which others have their turn', async () => {
  const list = await newList('Zakázky', 'default')
  let [halves, isOver] = [0, false]
  await turnsDuring(async () => {
    const sent = upload(jana, list, Array.from({ length: 1000 }, (_, i) => `Zakázka ${i}`).join('\n'))
    void sent.finally(() => (isOver = true))
    while (!isOver) {
      // The test reads the same collection that the server writes to, so it can see a list that is
      // only partly filled.
      const count = EnumerationValues.find({ enumeration_id: list }).count()
      if (count > 0 && count < 1000) halves++
      // The import runs in this same process: without giving up the turn, the loop would keep it
      // from going on and never end.
      await nextTurn()
    }
    expect(await sent).toMatchObject({ added: 1000 })
  })
  // Written in one transaction, the values would go from 0 to 1000 at once and `halves` would stay
  // 0.
  expect(halves).toBeGreaterThan(10)
})

test('what the farm has taken off a list stays off it until the accounting says something new of it', async () => {
  const list = await importedProfessions()
  // The line says what import_hash already holds, so the value stays deleted. It counts as
  // removed, and that alone makes the status 200.
  expect(await upload(jana, list, '2;Traktorista')).toMatchObject({ status: 200, added: 0, removed: 1 })
  expect(await names(list)).toEqual(['Agronom', 'Skladník'])
  // Another name is news, so the deleted record is updated and offered again, which counts as
  // added.
  expect(await upload(jana, list, '2;Řidič traktoru')).toMatchObject({ added: 1, removed: 0 })
  expect(await names(list)).toEqual(['Agronom', 'Řidič traktoru', 'Skladník'])
})

test('what the farm has put in the place of a deleted value stays until the accounting says something new', async () => {
  const list = await importedProfessions()
  await call(jana, 'SaveEnumerationValue', { enumeration_id: list, internal_id: '2', name: 'Řidič' })
  // Number 2 now has two records: the deleted one with the hash and the live `Řidič` without. The
  // line matches the hash, so nothing is written, and the live one makes it count as the same.
  expect(await upload(jana, list, professions)).toMatchObject({ added: 0, changed: 0, same: 3, removed: 0 })
  expect(await names(list)).toEqual(['Agronom', 'Řidič', 'Skladník'])
  // and what it says then is new, even if it has said it before
  for (const name of ['Traktoristka', 'Traktorista']) {
    // The first name moves the hash to the live value and clears that of the deleted one.
    // Otherwise the old hash could still answer for number 2, and `Traktorista` would pass for
    // something already said.
    expect(await upload(jana, list, `2;${name}`)).toMatchObject({ changed: 1 })
    expect(await names(list)).toEqual(['Agronom', 'Skladník', name])
  }
})

test('a value that the farm has given another name is not added again under its former one', async () => {
  const list = await newList('Směny', 'default')
  const file = 'ranní;od 6 hodin\nnoční'
  await upload(jana, list, file)
  const early = (await found(list)).find(({ name }) => name === 'ranní')!
  await call(jana, 'SaveEnumerationValue', { _id: early._id, enumeration_id: list, name: 'časná' })
  // No live value is called `ranní` any more, but the import also looks for the name in the hashes
  // and finds the renamed value there.
  expect(await upload(jana, list, file)).toMatchObject({ added: 0, changed: 0, same: 2 })
  expect(await names(list)).toEqual(['časná', 'noční'])
  // what is new in its line goes to it, and its name stays
  expect(await upload(jana, list, 'ranní;od 5 hodin')).toMatchObject({ added: 0, changed: 1 })
  expect(await found(list)).toMatchObject([{ name: 'časná', value: 'od 5 hodin' }, {}])
  // a file with fewer columns says nothing new
  await call(jana, 'DeleteEnumerationValue', { _id: early._id, enumeration_id: list })
  // A cell that the line lacks isn't compared, unlike an empty one. The name alone is therefore
  // nothing new, and the deleted value stays off the list.
  expect(await upload(jana, list, 'ranní\nnoční')).toMatchObject({ added: 0, removed: 1, same: 1 })
})

// The third item is the `first` of the answer: the first value read, or undefined if the file has
// a heading. `Číslo;Název` is one, as its cells name columns and none has a digit, while the digit
// in `5;Název` or `A1;Název` makes it a value. `Kód;Popis` names no column, so it is stored as a
// value. The unclosed line is refused, so `first` comes from the next one.
test.each([
  ['a heading', 'Číslo;Název\n1;Orba', undefined, ['Orba']],
  ['a value that is called as a column is', '5;Název\n1;Orba', '5, Název', ['Název', 'Orba']],
  ['such a value with a letter in its number', 'A1;Název\nA2;Orba', 'A1, Název', ['Název', 'Orba']],
  ['a heading in words of its own, which the answer shows', 'Kód;Popis\n1;Orba', 'Kód, Popis', ['Orba', 'Popis']],
  ['a line that has no end', '5;"Setí\n1;Orba', '1, Orba', ['Orba']],
])('a file may begin with %s', async (_, file, first, read) => {
  const list = await newList('Práce', 'ekosoftWorks')
  expect((await upload(jana, list, file)).first).toBe(first)
  expect(await names(list)).toEqual(read)
})
