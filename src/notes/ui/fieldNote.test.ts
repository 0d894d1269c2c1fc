/*
 * Tests createFieldNote against a mocked call that keeps lists and notes in memory. Since
 * submitting answers nothing, the code under test has to find its note by reading the notes again.
 * The colleague's note added with each submission shows whether it picks the right one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createFieldNote } from './fieldNote.ts'

// A small server: it answers nothing to what is handed in, and a colleague writes a note at the same moment.
const server = vi.hoisted(() => ({ lists: [] as object[], notes: [] as object[] }))
// Vitest moves this above the imports; server is hoisted too, so that it exists by then.
vi.mock('../../platform/data.ts', () => ({
  async call(method: string, sent: object) {
    const created = new Date(2026, 2, 5, 8, 0, server.notes.length)
    if (method.endsWith('GetNoteLists')) return [...server.lists]
    if (method.endsWith('GetNotes')) return [...server.notes]
    if (method.endsWith('SubmitNoteList')) server.lists.push({ _id: `list${server.lists.length}`, ...sent })
    if (method.endsWith('SubmitNote')) {
      server.notes.push({ _id: `note${server.notes.length}`, created, ...sent })
      // Lands in the same list and is new as well, so for a field's note only the other
      // land_area_id tells it apart.
      server.notes.push({ ...sent, _id: `colleague${server.notes.length}`, land_area_id: 'other', created: new Date() })
    }
  },
}))

beforeEach(() => {
  server.lists = [{ _id: 'purchase', title: 'Nákup' }]
  server.notes = []
})

test('the first note about a field makes its list, the second joins it at the end', async () => {
  const first = await createFieldNote({ land_area_id: 'field' }, 'Poznámky k polím', 'Nová poznámka')
  expect(server.lists[1]).toMatchObject({ title: 'Poznámky k polím', position: 2 })
  expect(first).toMatchObject({ noteId: 'note0', list: { _id: 'list1' } })

  const second = await createFieldNote({ land_area_id: 'field' }, 'Poznámky k polím', 'Nová poznámka')
  // note0 and the colleague's note were there already, so this is the third: index 2, position 3.
  expect(second.noteId).toBe('note2')
  expect(server.lists).toHaveLength(2)
  expect(server.notes[2]).toMatchObject({ position: 3, land_area_id: 'field' })
})

test('asked twice at once, one note is made', async () => {
  const ask = () => createFieldNote({ land_areas_group_id: 'group' }, 'Poznámky k areálům', 'Nová poznámka')
  // Both calls start before either ends, so the second gets the promise of the first.
  const [one, two] = await Promise.all([ask(), ask()])
  expect(one.noteId).toBe(two.noteId)
  expect(server.notes).toHaveLength(2) // ours and the colleague's
})
