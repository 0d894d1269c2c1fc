/*
 * Tests notes, lists, comments and attachments from the outside: people sign in to a test server,
 * call methods by their public names, and the collections are then read directly to see what was
 * stored. One server serves the whole file and nothing is cleared in between, so each test signs
 * in people of its own and looks only at their lists. Where a state would take too many calls, or
 * none leads to it, records are written straight into the collections.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { asUser } from '../../platform/server.ts'
import { testServer, turnsDuring } from '../../platform/testing.ts'
import { randomId, seededIds } from '../../platform/documents/ids.ts'
import { Comments } from '../data/comments.ts'
import { NoteLists } from '../data/noteLists.ts'
import { type Note, NoteAttachments, Notes, NotesApi } from '../data/notes.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
// `void` lets the hook resolve to nothing, since Vitest has a meaning of its own for what a setup
// hook returns.
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())
type Person = Awaited<ReturnType<typeof server.person>>

const addList = (who: Person, title: string) => who.call<string>('Orvana_NoteLists_SubmitNoteList', { title })
/**
 * Gives the id of the new note. `more` is spread last, so it can also replace the title or the
 * list.
 */
const add = (who: Person, note_list_id: string, title: string, more: object = {}) =>
  who.call<string>('Orvana_Notes_SubmitNote', { title, note_list_id, ...more })
/** The cards of a list from the top, which are numbered from 1 without a gap. */
function inList(note_list_id: string): string {
  // Read outside of any caller, so the list's id alone narrows it down. `archived: null` also
  // matches cards that have no such value.
  const notes = Notes.find({ note_list_id, archived: null }, { sort: { position: 1 } }).fetch()
  expect(notes.map(({ position }) => position)).toEqual(notes.map((_, i) => i + 1))
  // With titles of one letter the whole order reads as one word, such as 'bcade'.
  return notes.map(({ title }) => title).join('')
}

test('a card lands beside the one it was dropped at, whatever a filter hid', async () => {
  const jana = await server.person('jana@nastenka.cz')
  const list = await addList(jana, 'Nákup')
  const other = await addList(jana, 'Prodej')
  const card: Record<string, string> = {}
  for (const title of ['a', 'b', 'c', 'd', 'e']) card[title] = await add(jana, list, title)
  // Neighbours are given by title. One that has no card, such as 'nobody', goes out without an id,
  // so that `placed` doesn't find it.
  const move = (title: string, to: string, beside: { after?: string; before?: string }) =>
    jana.call('Orvana_Notes_MoveNote', {
      _id: card[title],
      note_list_id: to,
      ...(beside.after && { after: card[beside.after] }),
      ...(beside.before && { before: card[beside.before] }),
    })

  // Each row starts from the order that the row before it left. First 'a' is taken out of 'abcde'
  // and put right below 'c', giving 'bcade': `after` wins, and 'd', which the person did not see
  // between 'c' and 'e', stays below. In the last row `after` finds nothing, so `before` decides.
  for (const [title, beside, order] of [
    ['a', { after: 'c', before: 'e' }, 'bcade'],
    ['e', { before: 'b' }, 'ebcad'],
    ['e', {}, 'bcade'],
    // somebody else has taken the neighbour away meanwhile
    ['b', { after: 'nobody', before: 'd' }, 'cabde'],
  ] as const) {
    await move(title, list, beside)
    expect(inList(list)).toBe(order)
  }
  // Moving to another list must close the gap in the old one as well, which `inList` checks for
  // both.
  await move('a', other, {})
  await move('d', other, { before: 'a' })
  expect([inList(list), inList(other)]).toEqual(['cbe', 'da'])
  // All cards of the other list go below those already there, in their own order: 'cbe' and 'da'
  // make 'cbeda'.
  await jana.call('Orvana_NoteLists_MoveNotes', { from: other, to: list })
  expect([inList(list), inList(other)]).toEqual(['cbeda', ''])
  await jana.call('Orvana_Notes_SortNotes', { note_list_id: list, by: 'title' })
  expect(inList(list)).toBe('abcde')
})

test('what leaves the board lies in the archive, and comes back to a list that is there', async () => {
  const jana = await server.person('jana@archiv.cz')
  const list = await addList(jana, 'Dočasný')
  const note = await add(jana, list, 'Zůstane')
  // Removing a list archives its cards and doesn't delete them; the note still names the list that
  // is gone.
  await jana.call('Orvana_NoteLists_RemoveNoteList', { _id: list })
  expect(Notes.findOne(note)?.archived).toBeInstanceOf(Date)
  await jana.call('Orvana_Notes_UnarchiveNote', { _id: note })
  // The note's own list is no longer active, so it must land in the farm's first one, counted from
  // the left.
  const [first] = NoteLists.find(
    { company_id: Notes.findOne(note)!.company_id!, archived: null },
    { sort: { position: 1 } },
  ).fetch()
  expect(Notes.findOne(note)).toMatchObject({ archived: null, note_list_id: first!._id })
})

test('a list is copied in its order, and none grows beyond what can be looked at', async () => {
  const jana = await server.person('jana@plno.cz')
  const list = await addList(jana, 'Nákup')
  for (const title of ['a', 'b', 'c']) await add(jana, list, title)
  const copy = await jana.call<string>('Orvana_NoteLists_CopyNoteList', { _id: list, title: 'Nákup 2' })
  expect(inList(copy)).toBe('abc')

  const { company_id, user_id } = Notes.findOne({ note_list_id: list })!
  // Three cards are there already, so positions 4 to 1000 fill the list to exactly the most it may
  // hold. `direct` spares 997 calls of the method.
  for (let position = 4; position <= 1000; position++)
    Notes.direct.insert({ company_id, user_id, note_list_id: list, title: '.', position })
  // Whichever card of the copy comes first will do; each way of bringing it into the full list
  // would make 1001.
  const [card] = Notes.find({ note_list_id: copy }).fetch()
  for (const [method, argument] of [
    ['Notes_SubmitNote', { title: 'd', note_list_id: list }],
    ['Notes_SubmitNote', { _id: card!._id, note_list_id: list }],
    ['Notes_MoveNote', { _id: card!._id, note_list_id: list }],
    ['Notes_CopyNote', { _id: card!._id, title: 'd', note_list_id: list }],
    ['NoteLists_MoveNotes', { from: copy, to: list }],
  ] as const)
    await expect(jana.call(`Orvana_${method}`, argument), method).rejects.toMatchObject({ error: 422 })
  // The room is checked before anything is written, so a refused move leaves the source list
  // whole.
  expect(inList(copy)).toBe('abc')
})

test('a list of few cards is full too when they hold very much text, by whichever way it comes', async () => {
  const jana = await server.person('jana@romany.cz')
  const [list, other] = [await addList(jana, 'Romány'), await addList(jana, 'Povídky')]
  // 100 links of 2000 signs make a card of a little over 200,000 signs as JSON. Four of them fit
  // below the limit of 1,000,000, a fifth does not.
  const links = Array.from({ length: 100 }, () => ({ link: 'x'.repeat(2000) }))
  for (const title of ['a', 'b', 'c', 'd']) await add(jana, list, title, { links })
  const short = await add(jana, list, 'e')
  const long = await add(jana, other, 'f', { links })
  const archived = await add(jana, other, 'g', { links })
  await jana.call('Orvana_Notes_ArchiveNote', { _id: archived })
  // Archived cards take no room, so this one can name the full list. It counts again once it is
  // brought back, which both ways of doing so must refuse.
  Notes.update(archived, { $set: { note_list_id: list } })
  for (const [method, argument] of [
    ['Notes_SubmitNote', { title: 'h', note_list_id: list, links }],
    ['Notes_SubmitNote', { _id: short, links }],
    ['Notes_SubmitNote', { _id: archived, archived: null }],
    ['Notes_UnarchiveNote', { _id: archived }],
    ['Notes_MoveNote', { _id: long, note_list_id: list }],
    ['NoteLists_MoveNotes', { from: other, to: list }],
  ] as const)
    await expect(jana.call(`Orvana_${method}`, argument), method).rejects.toMatchObject({ error: 422 })
  // 'E' is as long as 'e', so the note doesn't grow and `createOrUpdateNote` doesn't ask for room.
  await jana.call('Orvana_Notes_SubmitNote', { _id: short, title: 'E' })
  // A copy is measured against its own new list, so even a nearly full one can be copied.
  await jana.call('Orvana_NoteLists_CopyNoteList', { _id: list, title: 'Romány 2' })
  expect([inList(list), inList(other)]).toEqual(['abcdE', 'f'])
})

test('others have their turn while all notes of a large board are asked for', async () => {
  const jana = await server.person('jana@nastenky.cz')
  const first = await add(jana, await addList(jana, 'Nákup'), 'a')
  const { company_id, user_id } = Notes.findOne(first)!
  // Many lists but a single note: the answer stays small while there is much to go through.
  for (let i = 0; i < 100; i++) NoteLists.direct.insert({ company_id, user_id, title: '.' })
  const asking = async () =>
    expect(await NotesApi.getNotes.call({ sortBy: [], sortDesc: [] })).toMatchObject([{ _id: first }])
  // The call runs in this process as that person, so the turns that other work gets meanwhile can
  // be counted.
  expect(await turnsDuring(() => asUser(jana.userId, asking))).toBeGreaterThan(5)
})

test('members are colleagues; whoever was one before may have left since', async () => {
  const jana = await server.person('jana@clenove.cz')
  const stranger = await server.person('karel@jinde.cz')
  const list = await addList(jana, 'Dílna')
  // An id that belongs to nobody. Written straight into the note below, it stands for a member who
  // has left since.
  const left = 'a'.repeat(24)
  const _id = await add(jana, list, 'Olej', { members: [jana.userId] })
  Notes.update(_id, { $set: { members: [left] } })
  const save = (members: unknown[]) => jana.call('Orvana_Notes_SubmitNote', { _id, members })
  // Stored members and the caller are known without a lookup, so the one who left may stay beside
  // a new one.
  await save([left, jana.userId])
  // One unknown member refuses the whole change. A new note has no stored members to fall back on,
  // so there the stranger is refused too.
  await expect(save([left, stranger.userId])).rejects.toMatchObject({ error: 404 })
  await expect(add(jana, list, 'Filtr', { members: [stranger.userId] })).rejects.toMatchObject({ error: 404 })
  expect(Notes.findOne(_id)?.members).toEqual([left, jana.userId])
})

test('a change leaves what it does not name, and two who change the same are asked', async () => {
  const jana = await server.person('jana@zmeny.cz')
  const list = await addList(jana, 'Úřady')
  const _id = await add(jana, list, 'Daň', { description: 'do konce ledna' })
  const save = (change: object) => jana.call('Orvana_Notes_SubmitNote', { _id, ...change })
  // `before` matches what is stored, so the change goes through. The next one still names the old
  // title, which has been replaced by now, and is refused.
  await save({ title: 'Daň z nemovitostí', before: { title: 'Daň' } })
  // Values that were not sent must not come back as their defaults: the description stays although
  // the schema has an empty one.
  expect(Notes.findOne(_id)).toMatchObject({ description: 'do konce ledna', position: 1, labels: [] })
  await expect(save({ title: 'Silniční daň', before: { title: 'Daň' } })).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
  })
  await save({ dueDate: null, description: null })
  expect(Notes.findOne(_id)).toMatchObject({ title: 'Daň z nemovitostí' })
  // `created` is left out of what callers may send, and naming it is an error, not something
  // passed over in silence.
  await expect(save({ created: new Date() })).rejects.toMatchObject({ error: 501 })
})

test('a neighbour reaches nothing, and only its author changes a comment', async () => {
  const jana = await server.person('jana@cizi.cz')
  const karel = await server.person('karel@cizi.cz')
  const list = await addList(jana, 'Zákazníci')
  const note = await add(jana, list, 'Moje')
  const comment = await jana.call<string>('Orvana_Notes_SubmitComment', { note_id: note, content: 'Zavolat' })
  // The answer is 404, as for a record that doesn't exist, so it doesn't tell a neighbour that
  // there is one. `archiveNote` doesn't check the note itself; there the refusal comes from
  // `Notes.change`.
  for (const [method, argument] of [
    ['Notes_SubmitNote', { _id: note, title: 'x' }],
    ['Notes_RemoveNote', { _id: note }],
    ['Notes_ArchiveNote', { _id: note }],
    ['Notes_MoveNote', { _id: note, note_list_id: list }],
    ['Notes_CopyNote', { _id: note, title: 'x', note_list_id: list }],
    ['NoteLists_RemoveNoteList', { _id: list }],
    ['NoteLists_CopyNoteList', { _id: list, title: 'x' }],
    ['Notes_SubmitComment', { note_id: note, content: 'x' }],
    ['Notes_UpdateComment', { _id: comment, content: 'x' }],
    ['Notes_RemoveComment', { _id: comment }],
  ] as const)
    await expect(karel.call(`Orvana_${method}`, argument), method).rejects.toMatchObject({ error: 404 })
  expect(await karel.call('Orvana_Notes_GetNotes', { sortBy: [], sortDesc: [] })).toEqual([])
})

// The columns are how many hours ago the phone says it was written, how many are expected, and how
// long ago the comment it answers was made. A time in the future, -24, becomes now. An answer said
// to be 24 hours old to a comment of 2 hours ago counts as 2 hours old.
test.each([
  ['without a signal', 24, 24],
  ['on a phone whose clock is ahead', -24, 0],
  ['as an answer, on a phone whose clock is behind', 24, 2, 2],
])('a comment counts from when it was written, also %s', async (_, told, hours, answered = 0) => {
  const jana = await server.person(`jana@komentar${told}${answered}.cz`)
  const list = await addList(jana, 'Nákup')
  /** Gives the id of the record that the call makes, which by the clock of the phone was made so many hours ago. */
  const make = async (ago: number, method: string, argument: object) => {
    // The seed begins with the second of writing as hexadecimal digits, and the random rest keeps
    // two seeds of one second apart. This is how the phone's clock reaches the server.
    const second = Math.floor(Date.now() / 1000) - ago * 3600
    const randomSeed = second.toString(16) + randomId().slice(8)
    // Sent as a raw message because the seed must be chosen here. No result is awaited, so the
    // record is polled for.
    jana.send({ msg: 'method', method: `Orvana_Notes_${method}`, params: [argument], id: randomSeed, randomSeed })
    // The same seed yields the same first id on both sides, so the id is known before the server
    // has answered.
    const _id = seededIds(randomSeed)()
    await expect.poll(() => Notes.findOne(_id) ?? Comments.findOne(_id)).toBeTruthy()
    return _id
  }
  // The note is made 48 hours back, so a comment from 24 hours ago is still younger than its note.
  const note_id = await make(48, 'SubmitNote', { title: 'Osivo', note_list_id: list })
  const after = answered ? await make(answered, 'SubmitComment', { note_id, content: 'Koupíš ho?' }) : undefined
  const id = await make(told, 'SubmitComment', { note_id, content: 'Zítra ráno', ...(after && { after }) })
  const { created, last_update } = Comments.findOne(id)!
  expect(last_update).toEqual(created)
  expect(Math.round((Date.now() - created.getTime()) / 3_600_000)).toBe(hours)
  // Strictly later, so that sorting by `created` puts the answer below what it answers.
  if (after) expect(Comments.findOne(after)!.created < created).toBe(true)
})

test('a field has one note, also when two ask for it at once', async () => {
  const jana = await server.person('jana@pole.cz')
  const land_area = { CTVEREC: '680-1120', ZKOD: '4203/1' }
  const land_area_id = Fields.direct.insert({
    user_id: jana.userId!,
    name: 'U lesa',
    land_area,
    valid_from: new Date('2020-01-01'),
  } as never)
  const ask = () => jana.call<Note>('Orvana_Notes_GetNoteByLandAreaId', { land_area_id })
  // Both calls are on their way before either is answered, so the second may not make another
  // note.
  const [one, two] = await Promise.all([ask(), ask()])
  // The title is built by `titleAbout`. The check starts at the colon, so the translated word
  // before it doesn't matter.
  expect(one).toMatchObject({ _id: two._id, title: expect.stringContaining(': U lesa 680-1120 4203/1') as string })
  await jana.call('Orvana_Notes_ArchiveNote', { _id: one._id })
  // An archived note is still the note of its field: asking again gives the same one and makes no
  // other.
  expect((await ask())._id).toBe(one._id)
  const nowhere = jana.call('Orvana_Notes_GetNoteByLandAreaId', { land_area_id: 'nikde' })
  await expect(nowhere).rejects.toMatchObject({ error: 'field.not_exists' })
})

test('a photograph hangs on a note of the own farm', async () => {
  const jana = await server.person('jana@fotky.cz')
  const karel = await server.person('karel@fotky.cz')
  const note = await add(jana, await addList(jana, 'Opravy'), 'Brána')
  // Only announces a file of one byte; the contents are never sent. The one upload that is
  // accepted is abandoned again below.
  const begin = (who: Person, context_id: string) => {
    const file = { collection: NoteAttachments.name, name: 'brana.jpg', type: 'image/jpeg', size: 1 }
    return who.call<string>('Orvana_FS_Begin', { ...file, meta: { context_id } })
  }
  await jana.call('Orvana_FS_Abandon', await begin(jana, note))
  // `NoteAttachments` looks the note up among those of the caller's farm, so a neighbour's note
  // and one that doesn't exist are refused alike.
  await expect(begin(karel, note)).rejects.toMatchObject({ error: 404 })
  await expect(begin(jana, 'nowhere')).rejects.toMatchObject({ error: 404 })
})

test('of the people of a farm those are named who cannot see its notes', async () => {
  // Roles are kept per farm, so the same id names the farm and the entry that holds them.
  const farm = (...roles: string[]) => ({ companyId: 'blind', roles: { blind: roles } })
  const jana = await server.person('jana@blind.cz', farm('companyAdmin'))
  await server.person('tom@blind.cz', farm('notes.view'))
  const driver = await server.person('ridic@blind.cz', farm('machines.view'))
  await server.person('cizi@blind.cz', { companyId: 'other', roles: { other: [] } })
  // The administrator isn't listed although 'notes.view' is not among the roles given, and the
  // person of the other farm is left out despite having no roles at all.
  expect(await jana.call('Orvana_Notes_WhoCannotSee')).toEqual([driver.userId])
})
