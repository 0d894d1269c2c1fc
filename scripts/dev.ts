// npm run dev: the page follows each change at once, and the server starts anew when a file that it runs changes.
import { type ChildProcess, spawn } from 'node:child_process'
import { watch } from 'node:fs'
import { join } from 'node:path'
import { root } from './tools.ts'

const runs = /(^|[\\/])(data|server|platform|texts)[\\/].*\.(ts|json)$|^app[\\/]server/
const browserOnly = /[\\/]browser[\\/]|\.test\.ts$/

let server: ChildProcess
let wanted = true
let waiting: NodeJS.Timeout | undefined

function start(): void {
  server = spawn(process.execPath, ['src/app/server.ts'], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ORVANA_DEV: '1' },
  })
  // the next one gets the port and the data only once this one has let go of them
  server.on('exit', () => {
    clearTimeout(waiting)
    if (!wanted) process.exit(0)
    if (waiting) start()
    else console.log('The server has stopped; it starts again after the next change.')
    waiting = undefined
  })
}

watch(join(root, 'src'), { recursive: true }, (_, file) => {
  if (!file || !runs.test(file) || browserOnly.test(file)) return
  clearTimeout(waiting)
  // an editor writes several files at once
  waiting = setTimeout(() => {
    console.log(`${file} has changed`)
    if (server.kill()) return
    waiting = undefined
    start()
  }, 100)
})
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const)
  process.on(signal, () => {
    wanted = false
    if (!server.kill()) process.exit(0)
  })
start()
