// Builds the page into dist/ and says what a visitor loads; too much of it is a fault.
import { createHash } from 'node:crypto'
import { existsSync, globSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { brotliCompressSync, gzipSync } from 'node:zlib'
import { cache, root, tool } from './tools.ts'

/** What is loaded, by the names that vite.config.ts gives these files. `npm run bench` measures it in a browser. */
const loads: [name: string, files: string[], kilobytes: number][] = [
  ['sign-in page', ['index', 'visitor', 'inter-latin', 'inter-latin-ext'], 240],
  ['signed-in start', ['index', 'visitor', 'inter-latin', 'inter-latin-ext', 'farm', 'texts'], 430],
]

const dist = join(root, 'dist')
const mark = join(dist, '.vite', 'sources')

/** Changes with everything that the page is made of. */
function sources(): string {
  const hash = createHash('sha256')
  const files = globSync(['src/**/*.*', 'scripts/{build,fonts,offers}.ts', 'vite.config.ts', 'package-lock.json'], {
    cwd: root,
  })
  for (const file of files.filter(f => !/[\\/]server[\\/]|\.test\.ts$/.test(f)).toSorted())
    hash.update(file).update(readFileSync(join(root, file)))
  return hash.digest('hex')
}

/** Builds where something changed since the last time; answers with what went wrong. */
export async function build(): Promise<string | undefined> {
  const now = sources()
  const isBuilt = () => existsSync(mark) && readFileSync(mark, 'utf8') === now
  if (isBuilt()) return undefined
  // the old page stays whole until the new one is
  const fresh = join(cache, `page-${process.pid}`)
  // a test that builds has another environment, and the page would carry all its warnings for developers
  const { code, output } = await tool(
    'build',
    'vite/bin/vite.js',
    ['build', '--bypass-lock', '--logLevel', 'error', '--outDir', fresh],
    { NODE_ENV: 'production' },
  )
  if (code === 0) {
    // packed once here instead of at every visit
    for (const file of globSync('assets/*.{js,mjs,css,svg}', { cwd: fresh })) {
      const plain = readFileSync(join(fresh, file))
      writeFileSync(join(fresh, `${file}.br`), brotliCompressSync(plain))
      // browsers take the smaller one only over a safe connection
      writeFileSync(join(fresh, `${file}.gz`), gzipSync(plain, { level: 9 }))
    }
    const starter = writePreloads(fresh)
    writeWorker(fresh, now.slice(0, 12), starter)
    writeFileSync(join(fresh, '.vite', 'sources'), now)
    replaceBy(fresh, isBuilt)
  }
  rmSync(fresh, { recursive: true, force: true })
  return code === 0 ? undefined : output.trim()
}

/** Another start may have built the same page meanwhile, and put it there at any moment between these steps. */
function replaceBy(fresh: string, isBuilt: () => boolean): void {
  const former = `${fresh}-former`
  try {
    renameSync(dist, former)
  } catch (failure) {
    // some file systems move no folder; else there is none yet, or none any more
    if ((failure as NodeJS.ErrnoException).code !== 'ENOENT') rmSync(dist, { recursive: true, force: true })
  }
  try {
    renameSync(fresh, dist)
  } catch (failure) {
    if (!isBuilt()) throw failure
  }
  rmSync(former, { recursive: true, force: true })
}

/**
 * What works are listed and written down with. Whoever signs in at home may drive out of reach at once, so a device stores
 * this ahead of the thousand other files.
 */
const OUTDOORS = [
  // of every area: what a device has of the farm is read by all of them together
  'kept',
  'visitor',
  'farm',
  'texts',
  'words',
  'icons',
  'activities-page',
  'activities-finish',
]

/** The worker that opens the program without a network knows each file of this build, also what starts it. */
function writeWorker(folder: string, name: string, starter: string): void {
  const manifest = JSON.parse(readFileSync(join(folder, '.vite', 'manifest.json'), 'utf8')) as Record<string, Chunk>
  const taken = new Set<Chunk>()
  const take = (chunk: Chunk) => {
    if (taken.has(chunk)) return
    taken.add(chunk)
    chunk.imports?.forEach(key => take(manifest[key]!))
  }
  const filesOfTaken = () => [...taken].flatMap(({ file, css = [] }) => [file, ...css])
  const program = manifest['index.html']!
  take(program)
  const frame = new Set([starter, ...filesOfTaken()])
  const opened = OUTDOORS.flatMap(each => Object.values(manifest).filter(chunk => chunk.name === each))
  opened.forEach(take)
  // what these pages open in their turn; the program itself names every page there is
  const within = [...taken].filter(chunk => !frame.has(chunk.file))
  within.flatMap(({ dynamicImports = [] }) => dynamicImports).forEach(key => take(manifest[key]!))
  const all = globSync('assets/*', { cwd: folder }).map(file => file.replaceAll('\\', '/'))
  const rest = [...filesOfTaken(), ...(program.assets ?? []), ...all.filter(file => !/\.(br|gz)$/.test(file))]
  const addresses = (files: string[]) => JSON.stringify([...new Set(files)].map(file => `/${file}`))
  const worker = readFileSync(join(root, 'src', 'app', 'offline', 'worker.js'), 'utf8')
    .replace('__BUILD__', name)
    .replace("['__FRAME__']", addresses([...frame]))
    .replace("['__REST__']", addresses(rest.filter(file => !frame.has(file))))
  writeFileSync(join(folder, 'worker.js'), worker)
  addToHead(folder, `<meta name="orvana-build" content="${name}">`)
}

const addToHead = (folder: string, tags: string): void => {
  const page = join(folder, 'index.html')
  writeFileSync(page, readFileSync(page, 'utf8').replace('<!--settings-->', `<!--settings-->${tags}`))
}

const link = (file: string, when: 'rel' | 'data-then'): string => {
  const kind = file.endsWith('.js') ? 'modulepreload' : `preload" as="${file.endsWith('.css') ? 'style' : 'font'}`
  return `<link ${when}="${kind}" crossorigin href="/${file}">`
}

/**
 * What every visit needs and the browser would learn of only when the program runs. The server uncovers what
 * whoever is signed in needs, or who isn't. Answers with the file that starts the program for the former.
 */
function writePreloads(folder: string): string {
  const links = (names: string[], when: 'rel' | 'data-then') =>
    filesOf(folder, names)
      .map(file => link(file, when))
      .join('')
  // a list is read sooner in another font than not at all
  const fonts = links(['inter-latin', 'inter-latin-ext'], 'rel')
  addToHead(folder, `${links(['visitor'], 'rel')}<!--signed-out ${fonts}-->`)
  const script = readFileSync(join(root, 'src', 'app', 'ahead.js'), 'utf8')
  const starter = `assets/${createHash('sha256').update(script).digest('hex').slice(0, 7)}.js`
  writeFileSync(join(folder, starter), script)
  const farm = `${links(['farm', 'texts'], 'data-then')}<script async src="/${starter}"></script>`
  const page = join(folder, 'index.html')
  const program = /<script type="module" crossorigin src="([^"]+)"><\/script>/
  writeFileSync(
    page,
    readFileSync(page, 'utf8').replace(
      program,
      (tag, file: string) =>
        `<!--signed-out ${tag}--><!--signed-in <link rel="modulepreload" crossorigin href="${file}" data-program>${farm}-->`,
    ),
  )
  return starter
}

/** The built files of these names, which vite.config.ts gives; each ends with eight signs of its content's hash. */
const filesOf = (folder: string, names: string[]): string[] =>
  globSync('assets/*.{js,css,woff2}', { cwd: folder })
    .map(file => file.replaceAll('\\', '/'))
    .filter(file => names.includes(basename(file).replace(/-.{8}\.\w+$/, '')))

interface Chunk {
  file: string
  name?: string
  imports?: string[]
  dynamicImports?: string[]
  assets?: string[]
  css?: string[]
}

/** The built page's weight where it matters, a line each, and whether it is within bounds. */
export function weights(): { lines: string[]; faults: string[] } {
  const size = (file: string) => {
    const path = join(dist, file)
    return statSync(existsSync(`${path}.br`) ? `${path}.br` : path).size / 1024
  }
  const lines: string[] = []
  const faults: string[] = []
  for (const [name, parts, most] of loads) {
    const sizes = parts.flatMap(part => {
      const files = filesOf(dist, [part])
      if (!files.length) faults.push(`${name}: the build has no file "${part}"; see vite.config.ts`)
      return files.map(file => [size(file), file] as const)
    })
    const total = sizes.reduce((sum, [kilobytes]) => sum + kilobytes, 0)
    lines.push(`${name}: ${total.toFixed()} KB compressed (at most ${most} KB)`)
    if (total > most) {
      const largest = sizes.toSorted(([a], [b]) => b - a).slice(0, 5)
      const named = largest.map(([kilobytes, file]) => `${file} ${kilobytes.toFixed()} KB`)
      faults.push(`${name} loads ${total.toFixed()} KB, ${most} KB are allowed; most of it: ${named.join(', ')}`)
    }
  }
  return { lines, faults }
}

if (import.meta.main) {
  const failure = await build()
  if (failure) console.error(failure)
  else {
    const { lines, faults } = weights()
    for (const line of [...lines, ...faults]) console.log(line)
    process.exitCode = faults.length ? 1 : 0
  }
  if (failure) process.exitCode = 1
}
