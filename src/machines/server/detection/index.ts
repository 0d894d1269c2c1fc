import { atStart } from '../../../platform/server.ts'
import { Machines } from '../../data/machineRecords.ts'
import { notDeleted } from '../../data/ownership.ts'
import { noticed } from '../units/newReports.ts'
import { detect, takeUpLeft } from './follow.ts'

/** Milliseconds between two looks at what units have reported. */
const PAUSE = 10_000

let busy = false
async function look(): Promise<void> {
  if (busy) return
  busy = true
  await detect().catch(console.error)
  busy = false
}

atStart(async () => {
  // what was reported while the server was down, or just before, is looked at too
  const now = Date.now()
  for (const unit of Machines.distinct('tracker_id', notDeleted)) if (unit) noticed(unit as string, now)
  await takeUpLeft(now).catch(console.error)
  setInterval(() => void look(), PAUSE).unref()
})
