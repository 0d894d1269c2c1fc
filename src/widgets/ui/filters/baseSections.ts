/*
 * Decides which filters a list of works shows, and gives two of them choices of their own. The
 * table leads from a section to its filter names, and its order is the order in which they come
 * out. What baseChoices returns fits the `given` of useChoices, where it takes the place of the
 * general choices for the same filters.
 */
import { t, textTable } from '../../../platform/data.ts'
import type { FilterName } from '../../data/filterList.ts'
import { getPresetDates } from '../../data/presets.ts'
import type { Choices } from './choices.ts'

/** Filters of works by the sections that a list can do without. */
const sections = {
  preset_date: ['preset-dates'],
  date_from_to: ['date'],
  display: ['showActivities', 'showInspectionDate'],
  events: ['showEvents'],
  customer: ['customer'],
  fields: ['fields'],
  activity_type: ['activity-type'],
  show_transports: ['showTransports'],
  machines: ['machines'],
  assigned: ['driver', 'assigned'],
  crop: ['crop'],
  planned: ['planned'],
  duration: ['duration'],
  distance: ['distance'],
  covered: ['coveredArea'],
  source: ['source'],
  confirmed: ['confirmed'],
  archived: ['archived'],
} as const satisfies Record<string, readonly FilterName[]>
export type Section = keyof typeof sections

/**
 * Hiding "assigned" takes out two filters, driver and assigned, because a hidden section gives an
 * empty list that flatMap dissolves.
 */
export const baseSections = (hidden: readonly Section[]): readonly FilterName[] =>
  Object.entries(sections).flatMap(([section, names]) => (hidden.includes(section as Section) ? [] : names))

const transports = textTable('packages.ui-reports.components.FiltersSideMenu.transportOptions.', [
  'all',
  'withoutTransports',
])
/** These lists have a period of their own to go back to, and either show transports or don't. */
export const baseChoices = (): Choices => ({
  'preset-dates': [
    { value: 'default', label: t('common.date.presetDates.default') },
    ...getPresetDates().filter(({ value }) => value !== 'custom'),
  ],
  showTransports: [
    { value: false, label: transports('withoutTransports') },
    { value: true, label: transports('all') },
  ],
})
