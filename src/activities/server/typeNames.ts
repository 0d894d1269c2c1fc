/*
 * Tells clients what kinds of work are called and which of them can be chosen for new work. Names
 * come as two maps keyed by code, the farm's own and those of its accounting, and the second stays
 * empty unless that integration is enabled. The options join the built-in kinds with the farm's
 * own and flag those on offer, so one answer serves both entering work and filtering older work.
 * The assignments of the farm feed the accounting names as well as the limit on what is offered.
 */
import { Companies } from '../../accounts/data/companies.ts'
import { currentUser } from '../../accounts/data/users.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { EnumerationValues } from '../../definitions/data/enumerations.ts'
import { EnumerationsMap } from '../../definitions/data/enumerationsMap.ts'
import { currentCaller, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { Activities, ActivitiesApi, ActivitiesHelpers } from '../data/activities.ts'
import { builtInName } from '../data/typeLooks.ts'
import { getTypeNames } from '../data/typeNames.ts'
import { offeredBuiltIn, UserActivities } from '../data/userActivities.ts'

const myCompany = () => Companies.findUserCompany(currentCaller().userId)
const assigned = () => EnumerationsMap.find(ownedWhere({ context: 'activity' })).fetch()

function accountingNames(): Record<string, string> {
  if (!myCompany()?.profile?.integrations?.ekosoft?.enabled) return {}
  const rows = assigned()
  const ids = rows.flatMap(row => row.enumeration_values)
  const values = new Map(
    EnumerationValues.find(ownedWhere({ _id: { $in: ids } }))
      .frozen()
      .map(value => [value._id, value]),
  )
  // Assigned ids without a value are skipped, and a kind left with none gets no entry at all.
  const named = rows.flatMap(({ context_id: code, enumeration_values }) => {
    const known = enumeration_values.flatMap(id => values.get(id) ?? [])
    const numbers = known.map(({ internal_id }) => internal_id).join(', ')
    const name = known.map(({ internal_id, name }) => `${internal_id} - ${name}`).join(', ')
    return name ? [{ code, numbers, name }] : []
  })
  const own = UserActivities.findAsAssocArray()
  const isShared = (name: string) => named.filter(other => other.name === name).length > 1
  return Object.fromEntries(
    named.map(({ code, numbers, name }) => {
      // the accounting may count several kinds of work as one; people still choose between them by what they call them
      const called = own[code] ?? builtInName(code)
      // If stalling and dojeni both stand for "51 - Ustájení", stalling keeps that name because
      // its own is in it, while dojeni becomes "51 - Dojení".
      return [code, isShared(name) && !name.includes(called) ? `${numbers} - ${called}` : name]
    }),
  )
}

answer(getTypeNames, () => ({ own: UserActivities.findAsAssocArray(), accounting: accountingNames() }))
answer(ActivitiesApi.getUserActivitieTranslations, () => UserActivities.findAsAssocArray())

/** Some farms want new work to be of such kinds alone as their accounting knows. */
function isChosenFrom(offered: readonly string[]): (code: string) => boolean {
  const isLimited = myCompany()?.profile?.view_settings?.show_only_mapped_activity_types
  // Assignments of kinds that are not offered must not count: they alone would fill the set and
  // hide nearly everything that is.
  const known = isLimited ? assigned().filter(row => offered.includes(row.context_id)) : []
  const codes = new Set(known.map(row => row.context_id))
  // as long as none is assigned, there would be nothing to choose from
  return code => !codes.size || code === ActivityType.SCOUT_UNDECIDED || codes.has(code)
}

const hasWork = (code: string) => !!Activities.findOne(ownedWhere({ activity_type: code }), { fields: { _id: 1 } })

answer(ActivitiesApi.getActivityTypesOptions, withoutFormer => {
  const ofUser = UserActivities.ofUser()
  const alive = ofUser.flatMap(type => (type.archived ? [] : type.type_id))
  // The undecided kind passes the check anyway. Were it listed here, its assignment alone would
  // start the limit and hide the rest.
  const isChosen = isChosenFrom([...offeredBuiltIn.filter(code => code !== ActivityType.SCOUT_UNDECIDED), ...alive])
  // An archived type stays in the list, not offered, while there is work of it, unless the caller
  // wants no former ones.
  const own = ofUser.filter(type => !type.archived || (!withoutFormer && hasWork(type.type_id)))
  const options = [
    ...offeredBuiltIn.map(value => ({ value, label: value, isOffered: isChosen(value) })),
    ...own.map(type => ({
      value: type.type_id,
      label: type.name,
      isOffered: !type.archived && isChosen(type.type_id),
    })),
  ]
  return ActivitiesHelpers.sortActivityTypes(options, currentUser())
})
