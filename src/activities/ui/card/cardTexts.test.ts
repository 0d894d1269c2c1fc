// @vitest-environment jsdom
import { expect, test } from 'vitest'
import type { Activity } from '../../data/activities.ts'
import { startMirror } from '../../../platform/documents/browser/mirror.ts'
import { t } from '../../../platform/data.ts'
import { confirmedTogether } from '../../store/proposals.ts'
import { detailOf, goneText, whereOf } from './cardTexts.ts'

startMirror()

// No field with the id "a" is found, so placeOf gives no names and areNamed decides between an
// empty text and the unknown field. Without rows, the type of work decides whether a field is
// missing or no place applies.
test.each([
  ['waits for the names of its fields', 'tilling', ['a'], false, ''],
  ['on a field that is gone', 'tilling', ['a'], true, t('activities.list.unknownField')],
  ['that lacks its field', 'tilling', [], false, t('activities.list.withoutField')],
  ['with animals in their stall has no place', 'stalling', [], true, undefined],
])('a work %s', (_, activity_type, fields, areNamed, where) => {
  const land_areas = fields.map(land_area_id => ({ land_area_id, covered_area: 1 }))
  expect(whereOf({ activity_type, land_areas } as unknown as Activity, areNamed)).toBe(where)
})

// The first work is also unconfirmed, which alone would read as settled; the set of those
// confirmed together is asked first, so its text wins.
test.each([
  ['that was confirmed with others', { _id: 'confirmed', is_not_confirmed: true }, 'confirmed'],
  ['that a colleague has seen to', { _id: 'a', is_not_confirmed: true }, 'settled'],
  ['that was deleted', { _id: 'a' }, 'gone'],
])('a work %s says so where it stood', (_, work, told) => {
  confirmedTogether.add('confirmed')
  expect(goneText(work as Activity)).toBe(t(`activities.proposal.${told}`))
})

test('of a harvest where several crops stood the one that was taken is told', () => {
  const harvest = (activity_data: object) => detailOf({ activity_type: 'harvesting', activity_data } as Activity)
  const sum = harvest({ yield: 12, yield_unit: 't' })
  // The expected text is built on the same harvest without a crop, so the label and the number
  // format don't matter here, only that crop_name follows after a space.
  expect(harvest({ yield: 12, yield_unit: 't', crop_id: '105', crop_name: 'Pšenice ozimá' })).toBe(
    `${sum} Pšenice ozimá`,
  )
})
