/*
 * Supplies the entries that can be chosen in each filter shown. For those filters useChoices has
 * the store load lists, subscribes to colleagues and implements, and asks for crops, but leaves
 * out whatever the list itself has given. It returns a lookup by filter name that prefers the
 * given choices, then builds them from `known`, and otherwise yields an empty list. The entries of
 * `known` are functions that read the data at each call, so a reactive caller follows what arrives
 * later.
 */
import { computed, watchEffect } from 'vue'
import { currentUser, getMachinesFromRoles } from '../../../accounts/data/users.ts'
import { UsersApi } from '../../../accounts/data/usersApi.ts'
import { ActivityFilters as F } from '../../../activities/data/tables/activityFilters.ts'
import { sortedInCzech } from '../../../core/data/czech.ts'
import { Seasons } from '../../../core/data/time/seasons.ts'
import { FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { MImplements, MImplementsApi } from '../../../machines/data/implements.ts'
import { notDeleted } from '../../../machines/data/ownership.ts'
import { act, stateOf, useAnswer, useSubscription } from '../../../platform/browser.ts'
import { type Choice, t, textTable } from '../../../platform/data.ts'
import { ALL, type FilterName } from '../../data/filterList.ts'
import { getPresetDates } from '../../data/presets.ts'

/** What can be chosen for these filters; a list that knows better says so itself. */
export type Choices = Partial<Record<FilterName, readonly Choice[]>>

const label = textTable('widgets.filters.', ['allDrivers', 'everybody', 'everything'])
const kind = textTable('packages.ui-reports.components.FiltersSideMenu.', [
  'labels.unfamiliarTractor',
  'labels.withoutMachine',
  'transportOptions.all',
  'transportOptions.onlyTransports',
  'transportOptions.withoutTransports',
])

/**
 * Actions of filterSetsStore. Several filters may share one, as customer and customers do.
 */
type Load =
  | 'getFields'
  | 'getCustomers'
  | 'getDepartments'
  | 'getCustomObjects'
  | 'getCustomObjectTypes'
  | 'getDistricts'
  | 'getActivityTypes'
  | 'getMachines'
  | 'getInputTypes'
/** The store's questions behind the choices. */
const loads: Partial<Record<FilterName, Load>> = {
  fields: 'getFields',
  customer: 'getCustomers',
  customers: 'getCustomers',
  department: 'getDepartments',
  'custom-objects': 'getCustomObjects',
  'custom-object-type': 'getCustomObjectTypes',
  districts: 'getDistricts',
  'activity-type': 'getActivityTypes',
  multipleActivityTypes: 'getActivityTypes',
  machine: 'getMachines',
  machines: 'getMachines',
  input: 'getInputTypes',
}

const UNFAMILIAR_TRACTOR = '0'
/**
 * The value doubles as the key of its own text, so only values that have a translation under that
 * key belong here.
 */
const sameTexts = (...values: string[]): Choice[] => values.map(value => ({ label: t(value), value }))
const byLabel = (items: readonly Choice[]) => sortedInCzech(items, ({ label: text }) => text)
const everything = (): Choice => ({ label: label('everything'), value: ALL })

interface NamedField {
  _id: string
  name?: string
  land_area?: { ZKOD?: string; CTVEREC?: string }
}
/**
 * An empty name counts as none, and the land block stands in: CTVEREC "A" and ZKOD "7" give "A 7".
 * If one of them is lacking, the filter leaves no stray blank.
 */
const fieldChoice = ({ _id, name, land_area: block }: NamedField): Choice => ({
  label: name || [block?.CTVEREC, block?.ZKOD].filter(Boolean).join(' '),
  value: _id,
})

/** Asks for what the shown filters offer, and follows it. `withMissing` offers works that have no kind, machine or driver. */
export function useChoices(shown: () => readonly FilterName[], given: () => Choices, withMissing: () => boolean) {
  // True as soon as one of the names is shown without choices of its own. An empty given list
  // counts as given, so nothing is loaded for it.
  const needs = (...names: FilterName[]) => names.some(name => shown().includes(name) && !given()[name])

  // Remembers actions, not filters, so showing both machine and machines asks once. An action is
  // noted before it runs and stays noted, so hiding a filter and showing it again doesn't repeat
  // the question.
  const asked = new Set<Load>()
  watchEffect(() => {
    for (const name of shown()) {
      const action = needs(name) ? loads[name] : undefined
      if (!action || asked.has(action)) continue
      asked.add(action)
      // a farm may lack what a list offers, and a colleague the right to see it
      act(`filterSetsStore/${action}`).catch(console.error)
    }
  })
  // Three filters draw on the same colleagues, so one flag steers both the subscription and the
  // question to the store.
  const needsPeople = computed(() => needs('driver', 'multipleDrivers', 'assigned'))
  useSubscription(UsersApi.PUB.COMPANY_ALL, () => (needsPeople.value ? [] : undefined))
  // anew whenever a colleague comes or goes
  watchEffect(() => void (needsPeople.value && act('filterSetsStore/getUsers')))
  // Only keeps the collection filled; the choices themselves are read from MImplements further
  // down.
  useSubscription(MImplementsApi.PUB.ALL_LIST, () => (needs('implements') ? [] : undefined))
  // Has no value until the answer is there, so whoever reads it needs a fallback.
  const crops = useAnswer(() => (needs('crop', 'crops') ? FieldCropsApi.getFieldCropsOptions.call() : undefined))

  // No machines named in the roles means no limit, and a null among them stands for work without
  // one. So [] and ["a", null] allow the choice, while ["a"] doesn't.
  const mayWorkWithoutMachine = () => {
    const granted = getMachinesFromRoles(currentUser())
    return !granted.length || granted.includes(null)
  }
  const lists = () => stateOf('filterSetsStore')
  const people = () => byLabel(lists().users)
  const customers = () => lists().customers
  const activityTypes = () => lists().activityTypes
  const machines = () => lists().machines
  // Gives nothing unless the caller wants works that lack something, so it can be spread into a
  // list without a condition.
  const missing = (...values: string[]) => (withMissing() ? sameTexts(...values) : [])

  const known: Partial<Record<FilterName, () => readonly Choice[]>> = {
    'preset-dates': () => [{ label: t('common.date.presetDates.all'), value: 'all' }, ...getPresetDates()],
    fields: () => byLabel((lists().fields as NamedField[]).map(fieldChoice)),
    customer: customers,
    customers,
    'custom-objects': () => lists().customObjects.map(({ _id, name }) => ({ label: name, value: _id })),
    // The land register's code is the value here, not an _id as with fields or departments.
    districts: () =>
      lists().districts.map(({ nazev: name, kod_ku: code }) => ({
        label: t('packages.ui-reports.components.FiltersSideMenu.labels.district', { name, code }),
        value: code,
      })),
    'activity-type': activityTypes,
    multipleActivityTypes: () => [...activityTypes(), ...missing(F.WITHOUT_ACTIVITY_TYPE)],
    machine: machines,
    // The entry for no machine has to pass two conditions: the caller wants such works, and the
    // user's roles allow them.
    machines: () => [
      ...machines(),
      { label: kind('labels.unfamiliarTractor'), value: UNFAMILIAR_TRACTOR },
      ...(withMissing() && mayWorkWithoutMachine()
        ? [{ label: kind('labels.withoutMachine'), value: F.WITHOUT_MACHINE }]
        : []),
    ],
    // Sorting goes by label, so an implement without a name gets an empty text instead of
    // undefined.
    implements: () => byLabel(MImplements.find(notDeleted).map(({ _id, name }) => ({ label: name ?? '', value: _id }))),
    // ALL is put in front after the sorting, or it would end up somewhere among the names.
    driver: () => [{ label: label('allDrivers'), value: ALL }, ...people()],
    multipleDrivers: () => [...people(), ...missing(F.WITHOUT_DRIVER)],
    assigned: () => [{ label: label('everybody'), value: ALL }, ...people()],
    // Until the crops have arrived, this offers only "everything", and crops below offers nothing.
    crop: () => [everything(), ...(crops.value ?? [])],
    crops: () => crops.value ?? [],
    // The label is made a text, while the value stays as Seasons gives it.
    season: () => Seasons.allowedYearsOptions.map(({ value }) => ({ label: String(value), value })),
    department: () => lists().departments.map(({ _id, name }) => ({ label: name, value: _id })),
    'custom-object-type': () => [
      everything(),
      ...(lists().customObjectTypes as { _id: string; name: string }[]).map(({ _id, name }) => ({
        label: name,
        value: _id,
      })),
    ],
    activityGroup: () => sameTexts(F.GROUP.ALL, F.GROUP.PLANTS, F.GROUP.ANIMALS),
    // Two booleans and one constant: the third choice can't be told by yes or no. A list that uses
    // baseChoices offers only the first two.
    showTransports: () => [
      { label: kind('transportOptions.withoutTransports'), value: false },
      { label: kind('transportOptions.all'), value: true },
      { label: kind('transportOptions.onlyTransports'), value: F.ONLY_TRANSPORTS },
    ],
    planned: () => sameTexts(F.PLAN.ALL, F.PLAN.ALL_NOT_PLANNED, F.PLAN.PLANNED, F.PLAN.DONE, F.PLAN.NOT_DONE),
    source: () => sameTexts(F.ALL, F.AUTO, F.MANUAL),
    confirmed: () => sameTexts(F.CONFIRMED, F.NOT_CONFIRMED, F.CONFIRMED_NOT_FILTERED),
    userConfirmed: () => sameTexts(F.ALL, F.USER_CONFIRMED, F.USER_NOT_CONFIRMED),
    archived: () => sameTexts(F.NOT_ARCHIVED, F.ARCHIVED),
    privateTrack: () => sameTexts(F.ALL, F.BUSINESS_TRACK, F.PRIVATE_TRACK),
  }
  // With ?? an empty list that was given stands, and isn't replaced by the known one. A filter
  // with neither, such as duration, gets an empty list.
  return (name: FilterName): readonly Choice[] => given()[name] ?? known[name]?.() ?? []
}
