// @vitest-environment jsdom
import { beforeAll, expect, test, vi } from 'vitest'
import { ActivitiesApi } from '../activities/data/activities.ts'
import { startMirror } from '../platform/documents/browser/mirror.ts'
import { openRoad, ownChanges } from '../platform/link/browser/calls.ts'
import { revocable } from '../platform/link/browser/revocable.ts'
import { Line } from '../platform/testing/browser/line.ts'
import { TaxesApi } from '../rentals/data/taxes.ts'

// Stubbed before the hook below runs, so that whatever startMirror and openRoad open through the
// global WebSocket is a Line.
vi.stubGlobal('WebSocket', Line)
beforeAll(() => {
  startMirror()
  openRoad()
})

test.each<[string, () => Promise<unknown>]>([
  ['whether confirmed works are among those to be changed', () => ActivitiesApi.isUserConfirmed.call({ ids: ['a'] })],
  [
    'for the file of a tax return',
    () => TaxesApi.generateTaxReturn.call({ taxReturn: {} as never, plats: [], buildings: [] }),
  ],
])('a form that asks %s has saved nothing yet that could wait for a signal', (_, ask) => {
  // Nobody waits for this work, so its failure is swallowed; as an unhandled rejection it would
  // fail the run.
  revocable(ask)[0].catch(() => undefined)
  // No await stands before this, so the list is read before any answer can arrive.
  expect(ownChanges()).toEqual([])
})
