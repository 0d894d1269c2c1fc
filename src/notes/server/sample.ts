/*
 * Fills the notes board with example content. As the farmer it makes three labels, then notes in
 * lists that already exist, and one about a field if a suitable one is found. Then the driver
 * comments on the first note, so that step has to wait for the id that the farmer's part returns.
 */
import { addDays } from '../../core/data/dates.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { ownedWhere } from '../../platform/data.ts'
import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { Comments } from '../data/comments.ts'
import { Labels } from '../data/labels.ts'
import { NoteLists } from '../data/noteLists.ts'
import { Notes, NotesApi } from '../data/notes.ts'

/**
 * Days count from today and may be negative: at(-1, 8) is yesterday at 8:00 local time. So the
 * samples show overdue and coming notes whenever they are made.
 */
const at = (days: number, hour: number) => {
  const day = addDays(new Date(), days)
  day.setHours(hour, 0, 0, 0)
  return day
}

/** What hangs on the wall of a farm's office. */
sample('notes', ['accounts', 'fields'], () => {
  const driver = samplePerson('driver')
  const note = asUser(samplePerson('farmer'), () => {
    const label = (title: string, color: string) => Labels.insert({ title, color })
    const urgent = label('Spěchá', 'red')
    const order = label('Objednáno', 'green')
    const workshop = label('Dílna', 'blue')
    // Lists are picked by their place in what active() returns, and the empty slot skips the
    // third. Another order there would put the notes under other lists.
    const [purchase, customers, , store, authorities] = NoteLists.active().map(({ _id }) => _id)

    const oil = Notes.add({
      note_list_id: purchase,
      title: 'Motorový olej 15W-40, 60 l',
      description: 'Stačí na dvě výměny u Zetoru a jednu u Deere.',
      dueDate: at(3, 12),
      labels: [workshop],
      members: [driver],
      links: [{ title: 'Ceník dodavatele', link: 'https://www.example.com/cenik' }],
    })
    Notes.add({
      note_list_id: purchase,
      title: 'Pytle na osivo',
      labels: [order],
      dueDate: at(-4, 10),
      completed: true,
    })
    Notes.add({
      note_list_id: purchase,
      title: 'Filtry do postřikovače',
      labels: [urgent, workshop],
      dueDate: at(-1, 8),
    })
    Notes.add({ note_list_id: customers, title: 'Domluvit termín sečení s panem Dvořákem', watched: true })
    Notes.add({ note_list_id: store, title: 'Zkontrolovat teplotu obilí v hale', dueDate: at(1, 7) })
    Notes.add({ note_list_id: authorities, title: 'Změny v evidenci půdy', dueDate: at(20, 12) })
    // Only a named field that is not archived will do; without one the board simply lacks this
    // note.
    const field = Fields.findOne(ownedWhere({ name: { $ne: null }, archived: null }))
    if (field)
      NotesApi.addAbout.here({ land_area_id: field._id, title: 'U potoka zůstává voda, nejezdit těžkou technikou' })
    return oil
  })
  asUser(driver, () => Comments.insert({ note_id: note, content: 'Vezmu ho cestou z Pelhřimova.' }))
})
