// Since the first farms were founded, some of the ready templates have got a right that their people can't do without. A farm that
// has left such a template as it was gets it too. Whoever holds the template already keeps his rights until somebody gives it anew.
import { EDIT } from '../../accounts/data/roles.ts'
import { same } from '../../platform/data.ts'
import { convertFirst, transact } from '../../platform/server.ts'
import { READY_TEMPLATES } from '../data/readyTemplates.ts'
import { nameOf, type RoleTemplate, RoleTemplates } from '../data/roleTemplates.ts'

const ADDED = { driver: EDIT.ACTIVITIES_OWNER_EDIT, accountant: EDIT.REAL_ESTATES_EDIT } as const

/** Both days are stamped when a record is made, one after the other. */
const isAsMade = ({ created, updated }: RoleTemplate): boolean =>
  !updated || updated.getTime() - created.getTime() < 1000

export function completeTemplates(): void {
  transact(() => {
    for (const ready of ['driver', 'accountant'] as const) {
      const roles = [...READY_TEMPLATES[ready]]
      const former = roles.filter(role => role !== ADDED[ready])
      for (const template of RoleTemplates.find({ name: nameOf(ready) }).fetch())
        if (isAsMade(template) && same(template.roles, former)) RoleTemplates.update(template._id, { $set: { roles } })
    }
  })
}
convertFirst(completeTemplates)
