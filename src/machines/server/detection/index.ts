import { atStart } from '../../../platform/server.ts'
import { recallNews } from '../units/newReports.ts'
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
  await recallNews()
  await takeUpLeft().catch(console.error)
  setInterval(() => void look(), PAUSE).unref()
})
