import {
  closeData,
  fillSampleFarm,
  openPlatform,
  openServer,
  sampleSignIn,
  settings,
  startJobs,
  stopJobs,
} from '../platform/server.ts'
import { loadAreas } from './server/areas.ts'
import { builtPage, livePage } from './server/page.ts'

openPlatform(settings.dataDir)
await loadAreas()
if (settings.sampleFarm) await fillSampleFarm()
const server = await openServer(await (settings.dev ? livePage() : builtPage()), settings.port)
startJobs()

const port = (server.server.address() as { port: number }).port
console.log(`\nOrvana: http://localhost:${port}`)
const farmer = settings.sampleFarm && sampleSignIn()
if (farmer) console.log(`  e-mail  ${farmer.email}\n  heslo   ${farmer.password}\n`)

let stopping = false
for (const signal of ['SIGTERM', 'SIGINT'] as const) {
  process.on(signal, () => {
    if (stopping) return
    stopping = true
    stopJobs()
    void server.close().then(() => {
      closeData()
      process.exit(0)
    })
  })
}
