import {
  closeData,
  fillSampleFarm,
  openPlatform,
  openServer,
  sampleSignIn,
  settings,
  startJobs,
  startReader,
  stopJobs,
} from '../platform/server.ts'
import { loadAreas } from './server/areas.ts'
import { builtPage, livePage } from './server/page.ts'

const server = await start().catch(cannotStart)

const port = (server.server.address() as { port: number }).port
console.log(`\nOrvana: http://localhost:${port}`)
const farmer = settings.sampleFarm && sampleSignIn()
if (farmer) console.log(`  e-mail  ${farmer.email}\n  heslo   ${farmer.password}\n`)
process.send?.('serving')

// what nobody foresaw ends the piece of work it happened in; everyone else's goes on
process.on('uncaughtException', error => console.error('Unforeseen:', error))
process.on('unhandledRejection', error => console.error('Unforeseen:', error))

let stopping = false
for (const signal of ['SIGTERM', 'SIGINT'] as const) process.on(signal, stop)
// whoever would start the server again is gone
process.on('disconnect', stop)

async function start() {
  openPlatform(settings.dataDir)
  await loadAreas()
  if (settings.sampleFarm) await fillSampleFarm()
  const opened = await openServer(await (settings.dev ? livePage() : builtPage()), settings.port)
  startJobs()
  startReader(new URL('./server/reader.worker.ts', import.meta.url), settings.dataDir)
  return opened
}

function cannotStart(error: unknown): never {
  const { code } = error as NodeJS.ErrnoException
  if (code === 'DATA_IN_USE')
    console.error(
      `Another server runs on the data in ${settings.dataDir}. End it, or choose another folder: DATA_DIR=…`,
    )
  else if (code === 'EADDRINUSE')
    console.error(`Port ${settings.port} is taken. Choose another one: PORT=${settings.port + 1} npm start`)
  else console.error(error)
  process.exit(1)
}

function stop(): void {
  if (stopping) return
  stopping = true
  stopJobs()
  void server.close().then(() => {
    closeData()
    process.exit(0)
  })
}
