import { expect, test, vi } from 'vitest'
import { noActivityFilters } from '../../../widgets/data/activityFilters.ts'
import type { Filters } from '../../../widgets/data/filters.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'
import { leftOutBy } from './leftOut.ts'

const list = vi.hoisted(() => ({ state: undefined as object | undefined }))
vi.mock('../../../platform/browser.ts', () => ({ stateOf: () => list.state, userId: () => 'jana' }))

const day = new Date(2026, 4, 5, 8)
const work: WorkingCopy = {
  activity_type: 'tilling',
  done: true,
  machine_id: 'zetor',
  from_date: day,
  to_date: new Date(2026, 4, 5, 10),
  land_areas: [{ land_area_id: 'klinek', covered_area: '4' }],
}

test.each<[string, Filters | undefined, ReturnType<typeof leftOutBy>, WorkingCopy?]>([
  ['no list has been opened', undefined, undefined],
  ['a drive, and no list has been opened', undefined, 'drives', { ...work, activity_type: 'transport' }],
  ['nothing is filtered', {}, undefined],
  ['its machine', { machines: ['zetor'] }, undefined],
  ['another machine', { machines: ['fendt'] }, 'others'],
  ['its field and size', { fields: ['klinek'], coveredAreaLo: 3 }, undefined],
  ['the archive', { archived: 'activity.filter.archived' }, 'others'],
  ['days before it', { dateTo: new Date(2026, 3, 30) }, 'others'],
  ['a drive, which the list has only when asked', {}, 'drives', { ...work, activity_type: 'transport' }],
  ['a drive of another machine', { machines: ['fendt'] }, 'others', { ...work, activity_type: 'transport' }],
  ['a drive among drives', { showTransports: true }, undefined, { ...work, activity_type: 'transport' }],
])('%s', (_, filters, leftOut, typed = work) => {
  list.state = filters && { filters: { ...noActivityFilters(), ...filters } }
  expect(leftOutBy(typed)).toBe(leftOut)
})
