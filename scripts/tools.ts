import { spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

export const root = join(import.meta.dirname, '..')
export const cache = join(root, 'node_modules', '.cache', 'orvana')
mkdirSync(cache, { recursive: true })

export type Outcome = { name: string; code: number; output: string; seconds: number }

/** Runs one of the installed tools on this very Node and keeps what it prints. */
export function tool(name: string, script: string, args: string[], env: NodeJS.ProcessEnv = {}): Promise<Outcome> {
  const started = Date.now()
  return new Promise(resolve => {
    const child = spawn(process.execPath, [join(root, 'node_modules', script), ...args], {
      cwd: root,
      env: { ...process.env, ...env },
    })
    let output = ''
    child.stdout.on('data', chunk => (output += chunk))
    child.stderr.on('data', chunk => (output += chunk))
    child.on('close', code => resolve({ name, code: code ?? 1, output, seconds: (Date.now() - started) / 1000 }))
  })
}

export const sides = ['data', 'browser', 'server', 'tests'] as const

/** Type check of one side; `key` keeps the memory of people who check at the same time apart. */
export function types(side: (typeof sides)[number], key: string): Promise<Outcome> {
  const script = side === 'browser' ? 'vue-tsc/bin/vue-tsc.js' : 'typescript/bin/tsc'
  const memory = join(cache, `${key.replace(/\W+/g, '-')}-${side}.tsbuildinfo`)
  return tool(`types of ${side}`, script, ['-p', `tsconfig.${side}.json`, '--incremental', '--tsBuildInfoFile', memory, '--pretty', 'false'])
}
