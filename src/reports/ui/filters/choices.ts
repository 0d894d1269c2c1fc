/*
 * Gathers what can be picked in the filters that are chosen from a list. `useChoices` first starts
 * the loading the wanted filters need, through store actions, subscriptions and one question about
 * crops, and then returns two computed lists that fill up as the answers come. It relies on Vue's
 * injection and on watchers tied to a component, so it has to be called during setup. Filters that
 * take several values are in `multiple`, those that take one in `single`; both leave out a filter
 * that wasn't asked for or has nothing to offer.
 */
import { computed, type ComputedRef, watchEffect } from 'vue'
import { useStore } from 'vuex'
import { currentUser, getMachinesFromRoles } from '../../../accounts/data/users.ts'
import { UsersApi } from '../../../accounts/data/usersApi.ts'
import { ActivityFilters } from '../../../activities/data/tables/activityFilters.ts'
import { sortedInCzech } from '../../../core/data/czech.ts'
import { FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { MImplements, MImplementsApi } from '../../../machines/data/implements.ts'
import { useAnswer, useSubscription } from '../../../platform/browser.ts'
import { t, textTable } from '../../../platform/data.ts'
import { ALL } from '../../../widgets/data/activityFilters.ts'
import type { FilterSetsState } from '../../../widgets/store/filterSetsStore.ts'
import type { FilterId } from './filterIds.ts'

/**
 * The value goes among the filters as it is, so its type matters: mostly ids and codes, but
 * `showTransports` also offers `false` and `true`.
 */
export interface Choice {
  label: string
  value: unknown
}
/** A filter that is chosen from a list. */
export interface ChoiceFilter {
  /**
   * The id is what a panel asks for and may differ from the key: 'custom-object-type' keeps its
   * value under `customObjectTypeId`.
   */
  id: FilterId
  /** Where its value lies among the filters. */
  key: string
  label: string
  items: readonly Choice[]
  /** Stands for all the others, so that it can only be chosen alone. */
  alone?: string
}

const label = textTable('reports.filters.', [
  'activityGroup',
  'activityTypes',
  'archived',
  'assigned',
  'confirmed',
  'crops',
  'customers',
  'customObjects',
  'customObjectType',
  'department',
  'districts',
  'drivers',
  'everybody',
  'everything',
  'fields',
  'implements',
  'machines',
  'planned',
  'privateTrack',
  'source',
  'transports',
  'userConfirmed',
])
const kind = textTable('packages.ui-reports.components.FiltersSideMenu.', [
  'labels.unfamiliarTractor',
  'labels.withoutMachine',
  'transportOptions.all',
  'transportOptions.onlyTransports',
  'transportOptions.withoutTransports',
])

/** The store's questions behind the choices. */
const loads: Partial<Record<FilterId, string>> = {
  fields: 'getFields',
  customer: 'getCustomers',
  customers: 'getCustomers',
  department: 'getDepartments',
  'custom-objects': 'getCustomObjects',
  'custom-object-type': 'getCustomObjectTypes',
  districts: 'getDistricts',
  multipleActivityTypes: 'getActivityTypes',
  machines: 'getMachines',
  input: 'getInputTypes',
}

const F = ActivityFilters
const UNFAMILIAR_TRACTOR = '0'
/**
 * These codes are text keys too, so one string serves as the value and, translated, as the label.
 */
const sameTexts = (...values: string[]): Choice[] => values.map(value => ({ label: t(value), value }))
/**
 * Used where several values may be chosen, as an entry for everything makes no sense beside single
 * ones. The `customer` filter takes one value and gets its list whole. A missing list counts as
 * empty.
 */
const withoutAll = (items: readonly Choice[] = []) => items.filter(({ value }) => value !== ALL)
const byLabel = (items: readonly Choice[]) => sortedInCzech(items, ({ label }) => label)

interface NamedField {
  _id: string
  name?: string
  land_area?: { ZKOD?: string; CTVEREC?: string }
}
/**
 * A field without a name goes by its land block, square first: CTVEREC 'A' and ZKOD '12' give 'A
 * 12'. If one part is missing the other stands alone, and with neither the label is empty.
 */
const fieldChoice = ({ _id, name, land_area: block }: NamedField): Choice => ({
  label: name || [block?.CTVEREC, block?.ZKOD].filter(Boolean).join(' '),
  value: _id,
})

/** What can be chosen, for the filters that are shown; in a list of works also what has none. */
export function useChoices(
  active: readonly FilterId[],
  isList: boolean,
): Record<'multiple' | 'single', ComputedRef<ChoiceFilter[]>> {
  // The type covers just the one module used here; the store must have it registered as
  // `filterSetsStore`.
  const store = useStore<{ filterSetsStore: FilterSetsState }>()
  // The loading below is decided once, from the ids that `active` holds at the time of the call.
  // An id added later would bring its filter but not its data.
  const shows = (...ids: FilterId[]) => ids.some(id => active.includes(id))
  // A load that fails in the loop below is only logged, so the other lists still arrive.
  const dispatch = (action: string) => store.dispatch(`filterSetsStore/${action}`) as Promise<void>

  // a farm may lack what a list offers, and a colleague the right to see it
  for (const action of new Set(active.flatMap(id => loads[id] ?? []))) dispatch(action).catch(console.error)
  // Both filters choose among the same people, so either of them is reason enough to follow the
  // users.
  if (shows('multipleDrivers', 'assigned')) {
    useSubscription(UsersApi.PUB.COMPANY_ALL)
    // anew whenever a colleague comes or goes
    watchEffect(() => void dispatch('getUsers'))
  }
  // Implements are read straight from their collection and not from the store, so they need a
  // subscription in place of an action.
  if (shows('implements')) useSubscription(MImplementsApi.PUB.ALL_LIST)
  // When crops aren't shown nothing is asked, the answer stays undefined and the list of crops
  // below is taken as empty.
  const crops = useAnswer(() => (shows('crops') ? FieldCropsApi.getFieldCropsOptions.call() : undefined))

  // No machines named in the roles means no limit. Otherwise `null` among them stands for work
  // without a machine: ['m1'] doesn't allow it, ['m1', null] does.
  const mayWorkWithoutMachine = () => {
    const granted = getMachinesFromRoles(currentUser())
    return !granted.length || granted.includes(null)
  }
  // Sorted each time it is read, so inside the computed lists a change of users in the store gives
  // a new order.
  const people = () => byLabel(store.state.filterSetsStore.users)
  /** Where the farm has nothing to choose from, there is no choice. */
  const shown = (filters: ChoiceFilter[]) => filters.filter(({ id, items }) => active.includes(id) && items.length)

  // Before a load is answered its list is usually empty and the filter is absent; `machines` is
  // there at once, as the unfamiliar tractor is always offered. The entries for works without a
  // type, machine or driver come last and only in a list of works. Of these only the one for types
  // is marked `alone`. Implements are looked up only if shown, since otherwise nothing subscribes
  // to them.
  const multiple = computed(() => {
    const lists = store.state.filterSetsStore
    return shown([
      {
        id: 'fields',
        key: 'fields',
        label: label('fields'),
        items: byLabel((lists.fields as NamedField[]).map(fieldChoice)),
      },
      { id: 'customers', key: 'customers', label: label('customers'), items: withoutAll(lists.customers) },
      {
        id: 'custom-objects',
        key: 'customObjects',
        label: label('customObjects'),
        items: lists.customObjects.map(({ _id, name }) => ({ label: name, value: _id })),
      },
      {
        id: 'districts',
        key: 'districts',
        label: label('districts'),
        items: lists.districts.map(({ nazev: name, kod_ku: code }) => ({
          label: t('packages.ui-reports.components.FiltersSideMenu.labels.district', { name, code }),
          value: code,
        })),
      },
      {
        id: 'multipleActivityTypes',
        key: 'multipleActivityTypes',
        label: label('activityTypes'),
        items: [...withoutAll(lists.activityTypes), ...(isList ? sameTexts(F.WITHOUT_ACTIVITY_TYPE) : [])],
        alone: F.WITHOUT_ACTIVITY_TYPE,
      },
      {
        id: 'machines',
        key: 'machines',
        label: label('machines'),
        items: [
          ...withoutAll(lists.machines),
          { label: kind('labels.unfamiliarTractor'), value: UNFAMILIAR_TRACTOR },
          ...(isList && mayWorkWithoutMachine()
            ? [{ label: kind('labels.withoutMachine'), value: F.WITHOUT_MACHINE }]
            : []),
        ],
      },
      {
        id: 'implements',
        key: 'implements',
        label: label('implements'),
        items: shows('implements')
          ? byLabel(MImplements.find().map(({ _id, name }) => ({ label: name ?? '', value: _id })))
          : [],
      },
      {
        id: 'multipleDrivers',
        key: 'multipleDrivers',
        label: label('drivers'),
        items: [...people(), ...(isList ? sameTexts(F.WITHOUT_DRIVER) : [])],
      },
      { id: 'crops', key: 'crops', label: label('crops'), items: crops.value ?? [] },
    ])
  })

  // Where these filters have an entry for everything, it is an ordinary choice with its own value,
  // as one value is always picked.
  const single = computed(() => {
    const lists = store.state.filterSetsStore
    const types = lists.customObjectTypes as { _id: string; name: string }[]
    // Filters with fixed codes, such as `source`, are offered as soon as they are asked for, while
    // `customer` and `department` wait for their lists. The custom object type has 'everything'
    // from the start, so it appears before the types do.
    return shown([
      { id: 'customer', key: 'customer', label: label('customers'), items: lists.customers },
      {
        id: 'department',
        key: 'department',
        label: label('department'),
        items: lists.departments.map(({ _id, name }) => ({ label: name, value: _id })),
      },
      {
        id: 'custom-object-type',
        key: 'customObjectTypeId',
        label: label('customObjectType'),
        items: [
          { label: label('everything'), value: ALL },
          ...types.map(({ _id, name }) => ({ label: name, value: _id })),
        ],
      },
      {
        id: 'activityGroup',
        key: 'activityGroup',
        label: label('activityGroup'),
        items: sameTexts(F.GROUP.ALL, F.GROUP.PLANTS, F.GROUP.ANIMALS),
      },
      {
        id: 'showTransports',
        key: 'showTransports',
        label: label('transports'),
        items: [
          { label: kind('transportOptions.withoutTransports'), value: false },
          { label: kind('transportOptions.all'), value: true },
          { label: kind('transportOptions.onlyTransports'), value: F.ONLY_TRANSPORTS },
        ],
      },
      {
        id: 'planned',
        key: 'planned',
        label: label('planned'),
        items: sameTexts(F.PLAN.ALL, F.PLAN.ALL_NOT_PLANNED, F.PLAN.PLANNED, F.PLAN.DONE, F.PLAN.NOT_DONE),
      },
      {
        id: 'assigned',
        key: 'assigned',
        label: label('assigned'),
        items: [{ label: label('everybody'), value: ALL }, ...people()],
      },
      { id: 'source', key: 'source', label: label('source'), items: sameTexts(F.ALL, F.AUTO, F.MANUAL) },
      {
        id: 'confirmed',
        key: 'confirmed',
        label: label('confirmed'),
        items: sameTexts(F.CONFIRMED, F.NOT_CONFIRMED, F.CONFIRMED_NOT_FILTERED),
      },
      {
        id: 'userConfirmed',
        key: 'userConfirmed',
        label: label('userConfirmed'),
        items: sameTexts(F.ALL, F.USER_CONFIRMED, F.USER_NOT_CONFIRMED),
      },
      { id: 'archived', key: 'archived', label: label('archived'), items: sameTexts(F.NOT_ARCHIVED, F.ARCHIVED) },
      {
        id: 'privateTrack',
        key: 'privateTrack',
        label: label('privateTrack'),
        items: sameTexts(F.ALL, F.BUSINESS_TRACK, F.PRIVATE_TRACK),
      },
    ])
  })
  // Both stay live, so callers should keep the refs and not copy their values. The filters come in
  // the order written above, not in that of `active`.
  return { multiple, single }
}
