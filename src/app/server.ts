/*
 * Brings the server up, says where it can be reached, and keeps it going until it is told to stop.
 * Whatever fails on the way up ends in one line of advice, or the bare error, and exit code 1.
 * Signals and the loss of the parent process lead to the same orderly end.
 */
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

/** What the store says by these numbers, and what helps. */
const storeFaults: Readonly<Record<number, string>> = {
  8: 'can only be read. Give this user the right to write there',
  11: 'is damaged. Bring the folder back from a backup',
  13: 'has no room left on its disk. Make some',
  14: 'cannot be opened. Give this user the right to write there',
  26: 'is no data of this program, or damaged. Bring the folder back from a backup',
}

// whoever read the log may have gone, as by `npm start | head`; a line for nobody is no reason to stop
for (const log of [process.stdout, process.stderr]) log.on('error', () => {})

const server = await start().catch(cannotStart)

/**
 * Read from the open socket, since with port 0 the system chooses the number.
 */
const port = (server.server.address() as { port: number }).port
console.log(`\nOrvana: http://localhost:${port}`)
const farmer = settings.sampleFarm && sampleSignIn()
if (farmer) console.log(`  e-mail  ${farmer.email}\n  heslo   ${farmer.password}\n`)
// There is a `send` only if a parent process started this one with a channel.
process.send?.('serving')

// what nobody foresaw ends the piece of work it happened in; everyone else's goes on
process.on('uncaughtException', error => console.error('Unforeseen:', error))
// Both handlers are set only after the start has succeeded; before that, an unforeseen error still
// ends the process.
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
  // Jobs begin only once the server is open, so a start that fails on a taken port leaves none
  // running.
  startJobs()
  startReader(new URL('./server/reader.worker.ts', import.meta.url), settings.dataDir)
  return opened
}

function cannotStart(error: unknown): never {
  const { code, errcode, message } = error as NodeJS.ErrnoException & { errcode?: number }
  // Only the lowest byte names the kind of fault: 1032 & 0xff is 8. Without an errcode this gives
  // 0, which is not in the table, and the checks below decide.
  const storeFault = storeFaults[(errcode ?? 0) & 0xff]
  if (storeFault) console.error(`The store in ${settings.dataDir} ${storeFault}, or choose another folder: DATA_DIR=…`)
  else if (['EACCES', 'EROFS', 'EPERM'].includes(code ?? ''))
    console.error(
      `Nothing can be written to ${settings.dataDir}. Give this user the right, or choose another: DATA_DIR=…`,
    )
  else if (message.includes('secret.key')) console.error(message)
  else if (code === 'DATA_IN_USE')
    console.error(
      `Another server runs on the data in ${settings.dataDir}. End it, or choose another folder: DATA_DIR=…`,
    )
  else if (code === 'EADDRINUSE')
    console.error(`Port ${settings.port} is taken. Choose another one: PORT=${settings.port + 1} npm start`)
  else console.error(error)
  process.exit(1)
}

function stop(): void {
  // A second signal, or a disconnect after a signal, must not close everything twice.
  if (stopping) return
  stopping = true
  stopJobs()
  void server.close().then(() => {
    // The data closes last, as requests still being answered may need it.
    closeData()
    process.exit(0)
  })
}
