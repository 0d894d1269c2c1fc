// npx node scripts/texts.ts: every text that the source asks for stands in Czech, once, in the right area, and no other.
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './tools.ts'

const faults = new Set<string>()
const sourceOf = (file: string) => readFileSync(join(root, file), 'utf8')
const files = (pattern: string) => globSync(pattern, { cwd: root }).toSorted()

/** Key → area. A key with plural forms is known by its bare name too. */
const czech = new Map<string, string>()
for (const file of files('src/*/texts/cs.json')) {
  const area = file.split(/[\\/]/)[1]!
  for (const key of Object.keys(JSON.parse(sourceOf(file)) as object)) {
    const other = czech.get(key)
    if (other) faults.add(`${file}: "${key}" stands in ${other} already`)
    if (key.startsWith('common.') && area !== 'core') faults.add(`${file}: "${key}" belongs to core`)
    czech.set(key, area)
  }
}
// The component kit brings its own Czech.
const known = (key: string) => czech.has(key) || czech.has(`${key}_other`) || key.startsWith('$vuetify.')

const strings = (code: string) => [...code.matchAll(/'([^'\n]*)'/g)].map(found => found[1]!)

/** The first argument of a call whose bracket has just been opened. */
function firstArgument(code: string): string {
  let depth = 0
  for (const { 0: piece, index } of code.matchAll(/'(?:\\.|[^'\\])*'|`(?:\\.|[^`\\])*`|[([{}\]),]/g)) {
    if (depth === 0 && /^[),]$/.test(piece)) return code.slice(0, index)
    if (/^[([{]$/.test(piece)) depth++
    if (/^[)\]}]$/.test(piece)) depth--
  }
  return code
}

/** The keys that a piece of source asks for, each with its place. */
function* asked(code: string, complain: (at: number, what: string) => void): Generator<[at: number, key: string]> {
  for (const { index, 1: key } of code.matchAll(/['"`]((?:packages|common)\.[^'"`\s$]*[^'"`\s$.])['"`]/g))
    yield [index, key!]

  for (const call of code.matchAll(/(?<![\w.$])(?:t\(|textIn\([^,()]+(?:\([^()]*\))?,)\s*/g)) {
    const key = firstArgument(code.slice(call.index + call[0].length))
    if (/[`+]/.test(key.replace(/'[^'\n]*'/g, '')))
      complain(call.index, 'a key put together at run time needs `textTable`')
    else for (const { 1: text } of key.matchAll(/(?:^|[?:]\s*)'([^'\n]+)'/g)) yield [call.index, text!]
  }

  for (const { index, 1: prefix, 2: list = '' } of code.matchAll(
    /(?<![\w.$])textTable\(\s*'([^']+)',\s*(\[[^\]]*\]|\w+)/g,
  )) {
    const endings = list.startsWith('[')
      ? list
      : new RegExp(`const ${list}\\b[^=]*=\\s*(\\[[^\\]]*\\])`).exec(code)?.[1]
    if (!endings) complain(index, `the endings of "${prefix}" must be a list in the same file`)
    for (const ending of strings(endings ?? '')) yield [index, prefix! + ending]
  }

  // A label may also be a Czech word written out; those begin with a capital.
  for (const { index, 1: key } of code.matchAll(/\.label\(\s*'([a-z_][^']*)'/g)) yield [index, key!]
}

/** Whatever stands between quotes in a piece of source: tables name keys that screens translate later. */
function* quoted(code: string): Generator<string> {
  // the quotes are only looked at, since an apostrophe in a comment would turn the rest inside out
  for (const { 0: text } of code.matchAll(/(?<=['"`])[\w./ -]+(?=['"`])/g)) yield text
  const prefixes = new Map([...code.matchAll(/const (\w+) = '([\w.-]+)'/g)].map(found => [found[1], found[2]]))
  for (const { 1: name, 2: ending } of code.matchAll(/`\$\{(\w+)\}([\w.-]+)`/g))
    if (prefixes.has(name)) yield prefixes.get(name)! + ending
}

/** Keys put together at run time: `activity.${type}` reads all that can stand there. */
function* puzzled(code: string): Generator<RegExp> {
  for (const { 1: template } of code.matchAll(/(?<=`)([\w.-]+\.(?:[\w.-]|\$\{[^`{}]*\})*)(?=`)/g))
    if (template!.includes('${'))
      yield new RegExp(`^${template!.replaceAll('.', '\\.').replace(/\$\{[^`{}]*\}/g, '[\\w.-]+')}$`)
  // `textTable` names its endings, so it reads no others
  for (const { 1: prefix } of code.matchAll(/(?<!textTable\(\s*)'([\w.-]+\.)'/g))
    yield new RegExp(`^${prefix!.replaceAll('.', '\\.')}`)
  // unless they come from other files
  for (const { 1: prefix } of code.matchAll(/textTable\(\s*'([\w.-]+\.)',\s*\[[^\]]*\.\.\./g))
    yield new RegExp(`^${prefix!.replaceAll('.', '\\.')}`)
}

const comments = /<!--[\s\S]*?-->|\/\*[\s\S]*?\*\/|(?<![:'"`\w])\/\/[^\n]*/g
/** Czech written into a screen, where nobody finds it who corrects or translates the texts. */
function* writtenOut(code: string): Generator<[at: number, text: string]> {
  const bare = code
    .replace(comments, comment => comment.replace(/[^\n]/g, ' '))
    // a unit like any other
    .replace(/\bKč(?!\p{L})/gu, 'CZK')
  for (const { index, 0: line } of bare.matchAll(/^.*[ěščřžýáíéúůťďňĚŠČŘŽÝÁÍÉÚŮŤĎŇ].*$/gm)) yield [index, line.trim()]
}

const read = new Set<string>()
const patterns = new Map<string, RegExp>()
for (const file of files('src/**/*.{ts,vue}')) {
  if (/\.test\.ts$|platform[\\/]texts[\\/]/.test(file)) continue
  const code = sourceOf(file)
  for (const text of quoted(code)) read.add(text)
  for (const pattern of puzzled(code)) patterns.set(pattern.source, pattern)
  const complain = (at: number, what: string) => faults.add(`${file}:${code.slice(0, at).split('\n').length}: ${what}`)
  if (/^src.(?!widgets.page)\w+.(ui|store)\b/.test(file))
    for (const [at, text] of writtenOut(code)) complain(at, `this text belongs into the area's texts: ${text}`)
  for (const [at, key] of asked(code, complain)) {
    read.add(key)
    if (!known(key)) complain(at, `"${key}" has no Czech text`)
  }
}
const isRead = (key: string) => read.has(key) || [...patterns.values()].some(pattern => pattern.test(key))
for (const [key, area] of czech)
  if (!isRead(key) && !isRead(key.replace(/_(one|few|many|other)$/, '')))
    faults.add(`src/${area}/texts/cs.json: nobody reads "${key}"`)

for (const fault of faults) console.log(fault)
console.log(faults.size ? `${faults.size} faults in the texts` : `${czech.size} Czech texts: no faults`)
process.exit(faults.size ? 1 : 0)
