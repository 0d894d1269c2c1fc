import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import {
  collection,
  currentCaller,
  type Doc,
  Failure,
  free,
  hasText,
  latinise,
  method,
  owned,
  ownedAlive,
  ownedWhere,
  publication,
  record,
  securityQueryWrapper,
  t,
  text,
  edited,
} from '../../platform/data.ts'
import { UserActivitiesSchema, UserActivityForm } from './schemas/userActivities.ts'
import { builtInTypes } from './tables/typesOfWork.ts'
import { builtInName } from './typeLooks.ts'

export { ActivitySystemTypes } from './tables/systemTypes.ts'
export { UserActivitiesSchema }

/** Consumption and working width that a machine usually has at a kind of work. */
export interface FuelNorm {
  activity_type: string
  consumption: number
  aggregation_width: number
}

const me = () => currentCaller().userId

/** Kinds of work that farms have made for themselves. They change only through the methods of `UserActivitiesApi`. */
export const UserActivities = collection('Orvana.UserActivities', UserActivitiesSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** Those that were given up too: work of them is still there. */
    ofUser(userId = me()) {
      return this.find(securityQueryWrapper({}, userId), { sort: { created: 1, _id: 1 } }).fetch()
    },
    /** What can be chosen for new work. */
    offered(userId = me()) {
      return this.ofUser(userId).filter(type => !type.archived)
    },
    /** The caller's own alone, not his colleagues'. */
    mine() {
      return this.offered().filter(type => type.user_id === me())
    },
    findAsAssocArray(userId?: string): Record<string, string> {
      return Object.fromEntries(this.ofUser(userId).map(type => [type.type_id, type.name]))
    },
    findAsArray(userId?: string): string[] {
      return this.offered(userId).map(type => type.type_id)
    },
    /** A machine's norms for every kind of work, those it has and zeros for the others. */
    createOrUpdateFuelCons(norms: readonly FuelNorm[] = []): FuelNorm[] {
      const codes = [...ActivityType.PLANTS_WO_MOVING, ...this.findAsArray()]
      return codes.map(
        activity_type =>
          norms.find(norm => norm.activity_type === activity_type) ?? {
            activity_type,
            consumption: 0,
            aggregation_width: 0,
          },
      )
    },
    /** What the product of a kind of work is measured in. */
    getYieldUnits(code: string) {
      const own = code === ActivityType.HARVESTING ? undefined : this.findOne(ownedWhere({ type_id: code }))
      return own?.unit_type === 'O' ? Units.LIQUID : own?.unit_type === 'P' ? Units.NUMBER : Units.SOLID
    },
  },
})
export type UserActivity = Doc<typeof UserActivitiesSchema> & { _id: string }

/** "Sečení trávy 2" as "secenitravy2". */
const createTypeId = (name: string): string =>
  latinise(name.trim())
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')

const builtIn = new Set([...Object.values(ActivityType).flat(), ...builtInTypes.keys()].map(code => code.toLowerCase()))

/** A code of its own: activities of two types with one code could never be told apart again. */
function freeTypeId(name: string): string {
  const wanted = createTypeId(name)
  const taken = new Set(UserActivities.ofUser().map(type => type.type_id))
  // a type is looked up among the texts, where "Note" would call every note by its name
  const isFree = (code: string) => code !== '' && !builtIn.has(code) && !taken.has(code) && !hasText(code)
  if (isFree(wanted)) return wanted
  for (let digit = 2; ; digit++) if (isFree(wanted + digit)) return wanted + digit
}

/** The built-in types that can be chosen for new work. */
export const offeredBuiltIn: readonly string[] = [
  ...ActivityType.PLANTS_EXTENDED,
  ...ActivityType.ANIMALS,
  ActivityType.TRANSPORT,
]

/** Of two types with one name, nobody would know which he chooses. */
function mustBeFreeName(name: string, own?: string): void {
  const plain = (text: string) => latinise(text).trim()
  const offered = UserActivities.offered().flatMap(type => (type._id === own ? [] : type.name))
  if (![...offered, ...offeredBuiltIn.map(builtInName)].some(other => plain(other) === plain(name))) return
  const message = t('activities.types.nameTaken')
  throw new Failure(409, message, [{ name: 'name', type: 'nameTaken', message }])
}

const signedIn = { may: 'signedIn' } as const
const editing = { may: 'enumerations.edit', clean: true } as const

export const UserActivitiesApi = {
  PUB: { ALL: publication('Orvana_UserActivities_All', signedIn) },
  createTypeId,

  /** `before` has the changed fields as they were when editing began. */
  createOrUpdateActivityType: method('Orvana_UserActivities_Submit', {
    args: [UserActivityForm.extend({ before: free<Partial<Doc<typeof UserActivityForm>>>().optional() })],
    ...editing,
    run({ _id, before, ...given }): UserActivity | undefined {
      const known = UserActivities.findOne(_id && ownedAlive(_id))
      if (given.name !== known?.name) mustBeFreeName(given.name, _id)
      if (!_id) return UserActivities.findOne(UserActivities.insert({ ...given, type_id: freeTypeId(given.name) }))
      UserActivities.change(ownedAlive(_id), { $set: known ? edited(known, given, before) : given })
      return UserActivities.findOne(_id)
    },
  }),

  getUserActivities: method('Orvana_UserActivities_GetActivities', {
    args: [record({}).open().optional()],
    ...signedIn,
    run: (): UserActivity[] => UserActivities.ofUser(),
  }),

  /** It is offered no more. */
  removeActivityType: method('Orvana_UserActivities_Remove', {
    args: [record({ _id: text().optional() })],
    ...editing,
    run({ _id }): void {
      if (_id) UserActivities.change(ownedAlive(_id), { $set: { archived: new Date() } })
    },
  }),

  getActivityType: method('Orvana_UserActivities_GetUserActivityById', {
    args: [record({ _id: text() })],
    clean: true,
    ...signedIn,
    run: ({ _id }): UserActivity | undefined => UserActivities.findOne(owned(_id)),
  }),

  /** By what is known of it; a query of the caller's own making could look into other farms. */
  getUserActivity: method('Orvana_UserActivities_GetUserActivity', {
    args: [record({ _id: text().optional(), type_id: text().optional(), name: text().optional() })],
    ...signedIn,
    run(known): UserActivity | undefined {
      const named = Object.entries(known).filter(([, value]) => value)
      return named.length ? UserActivities.findOne(ownedWhere(Object.fromEntries(named))) : undefined
    },
  }),
}
