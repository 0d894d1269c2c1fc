// npm start: the page is built where something changed since the last start, then the server runs, and runs again
// should it end by itself.
import { type ChildProcess, spawn } from 'node:child_process'
import { join } from 'node:path'
import { build } from './build.ts'
import { root } from './tools.ts'

const LONGEST_PAUSE = 30_000
const CALM = 60_000

let server: ChildProcess
let ending = false
let hasServed = false
let pause = 500

function start(): void {
  const begun = Date.now()
  server = spawn(process.execPath, [join('src', 'app', 'server.ts')], {
    cwd: root,
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  })
  server.on('message', () => (hasServed = true))
  server.on('exit', (code, signal) => {
    // one that never came up has said why
    if (ending || code === 0 || !hasServed) process.exit(code ?? 1)
    pause = Date.now() - begun > CALM ? 500 : Math.min(2 * pause, LONGEST_PAUSE)
    console.error(`The server has ended (${signal ?? code}) and starts again.`)
    setTimeout(start, pause)
  })
}

for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const)
  process.on(signal, () => {
    ending = true
    if (!server?.kill('SIGTERM')) process.exit(0)
  })

console.log('Orvana is starting …')
const failure = await build()
if (failure) {
  console.error(failure)
  process.exit(1)
}
start()
