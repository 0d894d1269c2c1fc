/*
 * Publishes notes, their lists, labels and comments, and answers the calls that need more than a
 * plain query. Who cannot see notes and who is reminded are both worked out among the undeleted
 * people of the caller's company. The note of a field is looked up and, when there is none, made
 * within one transaction.
 */
import { Users } from '../../accounts/data/users.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { hangsOnField } from '../../fields/data/hangsOnField.ts'
import {
  currentCaller,
  Failure,
  ownedWhere,
  owned,
  t,
  userIsInRoleOrIsCompanyAdmin,
  unauthorized,
} from '../../platform/data.ts'
import { answer, asUser, inTurns, publish, transact } from '../../platform/server.ts'
import { Comments, CommentsApi } from '../data/comments.ts'
import { Labels, LabelsApi } from '../data/labels.ts'
import { NoteLists } from '../data/noteLists.ts'
import { NoteListsApi } from '../data/noteListsApi.ts'
import { type Note, Notes, NotesApi, titleAbout } from '../data/notes.ts'
import { asksForMails } from './reminders/dueNotes.ts'

const LATEST_COMMENTS = 500

// a divided field's notes show on its parts too; what was noted about parts that are no more is for their field
hangsOnField({
  collection: Notes,
  by: 'land_area_id',
  returned: (note, { field }) => Notes.update(note._id, { $set: { land_area_id: field._id } }),
})

// the archive is shown from the same records
publish(NoteListsApi.PUB.ALL, () => NoteLists.find())
publish(NotesApi.PUB.ALL, () => Notes.find())
publish(LabelsApi.PUB.ALL, () => Labels.find())
publish(CommentsApi.PUB.OF_NOTE, note_id => Comments.find({ note_id }))
// The sort comes before the limit, so it is the oldest comments that fall away once there are more
// than 500.
publish(CommentsApi.PUB.LATEST, () => Comments.find({}, { sort: { created: -1 }, limit: LATEST_COMMENTS }))

// a board may hold thousands of cards: others have their turn between its lists
answer(NotesApi.getNotes, async () => {
  const notes: Note[] = []
  const lists = NoteLists.find(ownedWhere(), { fields: { _id: 1 } }).frozen()
  for await (const id of inTurns([undefined, ...lists.map(({ _id }) => _id)])) notes.push(...Notes.inList(id))
  // Notes were gathered list by list, so the order by position is made only here. One without a
  // position counts as 0 and comes before position 1; equal positions keep the order in which they
  // were gathered.
  return notes.sort((a, b) => (a.position ?? 0) - (b.position ?? 0))
})

answer(NotesApi.whoCannotSee, () => {
  const companyId = currentCaller().user?.companyId
  if (!companyId) return []
  const people = Users.find({ companyId, deleted: null }, { fields: { _id: 1 } }).map(({ _id }) => _id)
  // The check asks about the current user, so it runs as each person in turn, not as the caller.
  return people.filter(id => !asUser(id, () => userIsInRoleOrIsCompanyAdmin('notes.view')))
})

answer(NotesApi.whoIsReminded, () => {
  const companyId = currentCaller().user?.companyId
  return companyId
    ? Users.find({ companyId, deleted: null, ...asksForMails() }, { fields: { _id: 1 } }).map(({ _id }) => _id)
    : []
})

answer(NotesApi.getNoteByLandAreaId, ({ land_area_id }) =>
  // two who ask at once get the same one
  transact(() => {
    // A known note is handed back before the right to edit is asked for: whoever lacks it still
    // gets an existing note and is refused only when one would have to be made.
    const known = Notes.ofField(land_area_id)
    if (known) return known
    if (!userIsInRoleOrIsCompanyAdmin('notes.edit')) throw unauthorized()
    const field = Fields.findOne(owned(land_area_id))
    if (!field) throw new Failure('field.not_exists', 'packages.notes.fieldNotExists')
    const note_list_id = NoteLists.titled(t('packages.notes.parcels'))
    return Notes.findOne(Notes.add({ title: titleAbout(field), note_list_id, land_area_id }))!
  }),
)
