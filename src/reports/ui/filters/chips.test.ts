// @vitest-environment jsdom
import { beforeAll, expect, test } from 'vitest'
import activityTexts from '../../../activities/texts/cs.json' with { type: 'json' }
import coreTexts from '../../../core/texts/cs.json' with { type: 'json' }
import { startMirror } from '../../../platform/browser.ts'
import { addTexts } from '../../../platform/data.ts'
import { setSent } from '../../../platform/documents/browser/mirror.ts'
import { noActivityFilters } from '../../../widgets/data/activityFilters.ts'
import { type Filters, selectedFilters } from '../../../widgets/data/filters.ts'
import widgetTexts from '../../../widgets/texts/cs.json' with { type: 'json' }
import reportTexts from '../../texts/cs.json' with { type: 'json' }
import { chipsOf } from './chips.ts'

// Labels are found by text key and machine names by id, so the texts and both machines have to be
// there before the first row runs. Nothing is sent under the id 'gone'; rows that use it get the
// name of the kind.
beforeAll(() => {
  for (const texts of [activityTexts, coreTexts, reportTexts, widgetTexts]) addTexts('cs', texts)
  startMirror()
  setSent('Kelmora.Machines', 'm1', () => ({ _id: 'm1', name: 'Zetor' }))
  setSent('Kelmora.Machines', 'm2', () => ({ _id: 'm2', name: 'Tatra' }))
})

/**
 * Months count from 0, so 4 is May. The last second of the day is given, yet the labels stop at
 * minutes: 23:59.
 */
const may = { dateFrom: new Date(2025, 4, 1), dateTo: new Date(2025, 4, 31, 23, 59, 59) }

// A row holds its title, the chosen filters and the labels expected, in order. 'Zetor a 1 další'
// counts only the machines after the first.
test.each<[string, Filters, string[]]>([
  ['work without a machine', { machines: ['activity.filter.without_machine'] }, ['Bez stroje']],
  ['no machine has the first name', { machines: ['activity.filter.without_machine', 'm1'] }, ['Stroje']],
  ['one machine', { machines: ['m1'] }, ['Zetor']],
  ['two machines', { machines: ['m1', 'm2'] }, ['Zetor a 1 další']],
  ['an implement that was deleted', { implements: ['gone'] }, ['Agregace']],
  ['a driver and a machine that were deleted', { multipleDrivers: ['gone'], machine: 'gone' }, ['Řidič', 'Stroj']],
  ['one crop', { crops: ['pšenice'] }, ['pšenice']],
  ['three crops', { crops: ['pšenice', 'řepka', 'hrách'] }, ['pšenice a 2 další']],
  ['an emptied list', { customers: [] }, []],
  ['a driver that nobody is', { multipleDrivers: ['activity.filter.withour_driver'] }, ['Bez řidiče']],
  ['an area as it was typed', { coveredAreaLo: '1,5' }, ['Plocha od 1,5 ha']],
  ['what the table does not show', { userConfirmed: 'activity.filter.user_confirmed' }, ['Potvrzené pracovníkem']],
  ['days set by hand', may, ['01.05.2025 00:00 - 31.05.2025 23:59']],
  ['a last day alone', { dateTo: may.dateTo }, ['do 31.05.2025 23:59']],
  [
    'a period with a name',
    { presetDate: 'current-month', ...may },
    ['Tento měsíc - 01.05.2025 00:00 - 31.05.2025 23:59'],
  ],
])('%s', (_, chosen, labels) => {
  // The choice is laid over the usual filters and then compared with a fresh set of them, so
  // untouched filters bring no labels of their own into the result.
  const selected = selectedFilters({ ...noActivityFilters(), ...chosen }, noActivityFilters())
  expect(chipsOf(selected).map(({ label }) => label)).toEqual(labels)
})
