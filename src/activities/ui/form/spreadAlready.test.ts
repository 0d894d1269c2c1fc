// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { startMirror, stateOf } from '../../../platform/browser.ts'
import { setSent } from '../../../platform/documents/browser/mirror.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import LandAreaLine from './LandAreaLine.vue'

/**
 * The day, the area and the dose are what the rows vary. Without a third argument the work covers
 * 10 hectares, which is the whole field `lan`.
 */
const spread = (fromDate: Date, nitrogenDose: number, coveredAreaHa = 10) => ({
  fromDate,
  coveredAreaHa,
  inputs: [{ fertilizerSource: 'LAV 27', nitrogenDose, nitrogenDoseUnit: 'kg/ha' }],
})
const morning = new Date(2026, 2, 10, 7)

// The stored work begins at 7:00 and the edited one at 15:00, so the same day is enough to be
// told, while 7:00 of the day before isn't.
test.each([
  ['the same work', spread(morning, 200), true],
  ['that of the day before', spread(new Date(2026, 2, 9, 7), 200), false],
  ['another dose', spread(morning, 150), false],
  ['the other half of the field', spread(morning, 200, 4), false],
])('whoever fertilises a field is told that this is written down already: %s', (_, stored, isTold) => {
  startMirror()
  setSent(Fields.name, 'lan', () => ({ _id: 'lan', size: 10 }))
  freshStores({ activitiesStore })
  const state = stateOf('activitiesStore')
  state.nutrients = { lan: { nutrients: {}, activities: [stored] } as never }
  // The form's own work stands here too, apart from the stored ones. It is there in all rows, also
  // where nothing may be told.
  state.clientNutrients = { lan: { activities: [spread(new Date(2026, 2, 10, 15), 200)] } as never }
  // A stored work on 4 of the 10 hectares leaves 6 for this one: 4 + 6 = 10, so no part of the
  // field gets the dose twice.
  const covered_area = stored.coveredAreaHa === 10 ? 10 : 6
  Object.assign(editedActivity(), {
    activity_type: 'fertilizing',
    from_date: new Date(2026, 2, 10, 15),
    land_areas: [{ land_area_id: 'lan', covered_area }],
    inputs: [{ input_type: 'fertilizer', input_id: 'lav', dose: 200, dose_unit: 'kg/ha' }],
  })
  const line = mount(LandAreaLine, {
    props: { index: 0, canCompute: true, zones: [], distances: [], isBulkMode: false },
    global: { plugins: [kit()] },
  })
  expect(line.text().includes('activities.form.spreadAlready')).toBe(isTold)
})
