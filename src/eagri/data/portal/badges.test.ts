import { expect, test } from 'vitest'
import { UsersInspector } from '../given.ts'
import { BADGE, showGuide } from './badges.ts'

const all = Object.fromEntries(Object.values(BADGE).map(badge => [badge, badge !== BADGE.EAGRI_CREDENTIALS_ERROR]))
const having = (badges?: Record<string, unknown>) => ({ profile: { badges } })

test.each([
  ['all steps', having(all), false, false],
  ['no tracker at work', having({ ...all, gps_working_after_assigned_to_machine: false }), true, false],
  ['fields not checked', having({ ...all, fields_check_ok: undefined }), false, true],
  ['a refused account', having({ ...all, eagri_credentials_error: 'Klíč odmítnut' }), true, true],
  ['no crop', having({ ...all, first_crop: undefined }), true, true],
  ['no badges at all', having(), true, false],
  ['nobody', undefined, true, false],
])('with %s', (_, user, problem, guide) => {
  expect([UsersInspector.hasProblemBadges(user), showGuide(user)]).toEqual([problem, guide])
})
