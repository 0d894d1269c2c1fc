// npm run dev: the page follows each change at once, and the server starts anew when a file that it runs changes.
import { spawn } from 'node:child_process'
import { root } from './tools.ts'

const server = spawn(process.execPath, ['--watch', '--watch-preserve-output', 'src/app/server.ts'], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, ORVANA_DEV: '1' },
})
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => server.kill(signal))
server.on('exit', code => process.exit(code ?? 0))
