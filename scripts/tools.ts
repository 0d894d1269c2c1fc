import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join, matchesGlob } from 'node:path'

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
type Side = (typeof sides)[number]

/** Type check of one side: of all its files, or of some and what they import. */
export function types(side: Side, config = `tsconfig.${side}.json`): Promise<Outcome> {
  const script = side === 'browser' ? 'vue-tsc/bin/vue-tsc.js' : 'typescript/bin/tsc'
  const memory = join(cache, `${basename(config, '.json')}.tsbuildinfo`)
  return tool(`types of ${side}`, script, [
    '-p',
    config,
    '--incremental',
    '--tsBuildInfoFile',
    memory,
    '--pretty',
    'false',
  ])
}

/** Those of the files that this side type-checks. */
export function filesOf(side: Side, files: string[]): string[] {
  const config = readFileSync(join(root, `tsconfig.${side}.json`), 'utf8')
  const { include, exclude = [] } = JSON.parse(config) as { include: string[]; exclude?: string[] }
  const isIn = (file: string, patterns: string[]) => patterns.some(pattern => matchesGlob(file, pattern))
  return files.filter(file => /\.(ts|vue)$/.test(file) && isIn(file, include) && !isIn(file, exclude))
}

/** Type checks of these folders alone, on each side that they have files for. */
export function typesOf(folders: string[]): Promise<Outcome>[] {
  const found = folders.flatMap(folder => [folder, ...globSync(`${folder}/**/*.{ts,vue}`, { cwd: root })])
  return sides.flatMap(side => {
    const files = filesOf(side, found)
    if (!files.length) return []
    // areas say there which dialogs there are; read after those who open them, these would know none
    if (side === 'browser') files.unshift('src/vue.d.ts', ...globSync('src/*/index.ts', { cwd: root }))
    const config = join(cache, `${createHash('sha1').update(folders.join()).digest('hex')}-${side}.json`)
    const whole = join(root, `tsconfig.${side}.json`)
    writeFileSync(config, JSON.stringify({ extends: whole, include: [], files: files.map(file => join(root, file)) }))
    return types(side, config)
  })
}
