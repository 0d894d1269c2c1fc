import { expect, test, vi } from 'vitest'
import { noActivityFilters } from '../../../widgets/data/activityFilters.ts'
import type { Filters } from '../../../widgets/data/filters.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'
import { isLeftOut } from './leftOut.ts'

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

test.each<[string, Filters | undefined, boolean]>([
  ['no list has been opened', undefined, false],
  ['nothing is filtered', {}, false],
  ['its machine', { machines: ['zetor'] }, false],
  ['another machine', { machines: ['fendt'] }, true],
  ['its field and size', { fields: ['klinek'], coveredAreaLo: 3 }, false],
  ['the archive', { archived: 'activity.filter.archived' }, true],
  ['days before it', { dateTo: new Date(2026, 3, 30) }, true],
])('%s', (_, filters, leftOut) => {
  list.state = filters && { filters: { ...noActivityFilters(), ...filters } }
  expect(isLeftOut(work)).toBe(leftOut)
})
