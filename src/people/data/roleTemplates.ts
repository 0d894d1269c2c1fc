import { SEE_PEOPLE } from '../../accounts/data/roles.ts'
import { mayGrant } from '../../accounts/data/rolesApi.ts'
import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import {
  as,
  collection,
  type DocumentOf,
  findUser,
  free,
  method,
  record,
  text,
  textTable,
} from '../../platform/data.ts'
import { READY_TEMPLATES } from './readyTemplates.ts'
import { RoleTemplatesSchema } from './schemas/roleTemplates.ts'

const READY = ['agronomist', 'driver', 'storekeeper', 'accountant'] as const
export const nameOf = textTable('people.roles.ready.', ['agronomist', 'driver', 'storekeeper', 'accountant'])

export const RoleTemplates = collection('Orvana.UsersRoles', RoleTemplatesSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** What a new farm starts with, named in its founder's language. */
    createDefaults(userId: string, companyId: string, language: string) {
      for (const ready of READY) {
        const given = { name: nameOf(ready, { lng: language }), roles: [...READY_TEMPLATES[ready]] }
        this.insert({ ...given, user_id: userId, company_id: companyId })
      }
    },
  },
})
export type RoleTemplate = DocumentOf<typeof RoleTemplates>

export const RoleTemplateForm = RoleTemplatesSchema.pick('_id', 'name', 'roles')

export const RoleTemplatesApi = {
  /** Lists of people name everybody's template. */
  findByFilters: method('Orvana_UsersRoles_FindByFilters', {
    args: [PaginationSchema],
    clean: true,
    may: SEE_PEOPLE,
    on: 'server',
    gives: as<{ items: RoleTemplate[]; serverItemsLength: number }>(),
  }),

  getById: method('Orvana_UsersRoles_GetRoleById', {
    args: [record({ _id: text() })],
    may: SEE_PEOPLE,
    on: 'server',
    gives: as<RoleTemplate | undefined>(),
  }),

  save: method('Orvana_UsersRoles_Save', {
    args: [RoleTemplateForm.extend({ before: free<{ name?: string; roles?: string[] }>().optional() })],
    clean: true,
    may: 'user_roles.edit',
    on: 'server',
    /** `behind` people have the template and not the rights that it gives now. */
    gives: as<RoleTemplate & { behind: number }>(),
  }),

  /** Whoever got his rights from it keeps them. */
  remove: method('Orvana_UsersRoles_DeleteRole', {
    args: [record({ _id: text() })],
    may: 'user_roles.edit',
    on: 'server',
  }),

  /**
   * Gives a person the rights of a template and remembers which it was; without a template he keeps his rights, and
   * only the memory goes. Answers what he holds now.
   */
  apply: method('Orvana_UsersRoles_Apply', {
    args: [record({ userId: text(), _id: text().optional() })],
    may: ({ userId }) => mayGrant(findUser(userId)),
    on: 'server',
    gives: as<string[]>(),
  }),

  /** Gives all who have the template the rights that it gives now. */
  applyToAll: method('Orvana_UsersRoles_ApplyToAll', {
    args: [record({ _id: text() })],
    may: 'user_roles.edit',
    on: 'server',
  }),
}
