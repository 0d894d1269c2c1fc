/*
 * Holds the house lint rules and the compiler settings of each side against small pieces of code.
 * Import borders are judged by paths alone, so those files need not exist, while the circle test
 * writes real files that import each other. The compiler is given a file that exists only in
 * memory. The last test compares what lies under `src` with what the sides cover together.
 */
import { Linter } from 'eslint'
import { globSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import ts from 'typescript'
import { afterAll, expect, test } from 'vitest'
import house from './borders.js'
import { filesOf, root, sides } from './tools.ts'

/**
 * Lints `code` as if it stood in `file`, with a single house rule switched on. ESLint applies a
 * config only to files below `cwd`; from `/` it reaches both the program's folder and the
 * temporary one. Code that cannot be parsed yields a message too, so an empty answer also means
 * that it was read.
 */
function complaints(rule: string, file: string, code: string): string[] {
  const config = {
    files: ['**/*.ts', '**/*.vue'],
    plugins: { house: house as never },
    rules: { [`house/${rule}`]: 'error' } as Linter.RulesRecord,
  }
  return new Linter({ cwd: '/' }).verify(code, config, { filename: file }).map(({ message }) => message)
}

// The first rule that fits gives the message, so a row also fixes the order of the rules:
// `platform/browser.ts` is a door, yet `fields/server` is refused it as browser code before doors
// are looked at.
test.each([
  ['fields/data/buffers.ts', '../server/buffers.ts', '`data` imports only'],
  ['fields/data/buffers.ts', '../../platform/browser.ts', '`data` imports only'],
  ['fields/data/buffers.ts', 'node:fs', '`data` may not use the package'],
  ['fields/data/buffers.ts', 'vuetify', '`data` may not use the package'],
  ['fields/data/schemas/buffers.ts', '../buffers.ts', 'schemas import only schemas'],
  ['fields/ui/Buffers.vue', '../server/buffers.ts', 'only the server'],
  ['fields/store/buffers.ts', '../../platform/server.ts', 'only the server'],
  ['fields/server/buffers.ts', '../store/buffers.ts', 'the server never'],
  ['fields/server/buffers.ts', '../../platform/browser.ts', 'the server never'],
  ['fields/server/buffers.ts', '../../machines/server/trackers.ts', "an area uses another's"],
  ['fields/ui/Buffers.vue', '../../machines/ui/Trackers.vue', "an area uses another's"],
  ['fields/ui/Buffers.vue', '../../machines/index.ts', "an area uses another's"],
  ['fields/ui/Buffers.vue', '../../platform/documents/engine.ts', 'through its doors'],
  ['fields/ui/Buffers.vue', '../../app/texts.ts', 'no area imports `app`'],
  ['fields/index.ts', '../widgets/offers.ts', 'no index.ts imports'],
  ['fields/index.ts', './ui/Buffers.vue', 'loaded by every visitor'],
  ['platform/rights/caller.ts', '../../accounts/data/users.ts', 'knows no area'],
  ['app/browser.ts', '../fields/ui/Buffers.vue', 'only assembles'],
])('%s may not import %s', (file, target, refusal) => {
  // Exactly one complaint may come, and it must be the expected one.
  expect(complaints('borders', join(root, 'src', file), `import '${target}'`)).toEqual([
    expect.stringContaining(refusal),
  ])
})

test.each([
  ['fields/data/buffers.ts', '../../machines/data/trackers.ts'],
  ['fields/data/buffers.ts', 'zod'],
  ['fields/ui/Buffers.vue', '../../widgets/offers.ts'],
  ['fields/server/buffers.ts', '../../platform/server.ts'],
  ['app/server/areas.ts', '../../fields/server/index.ts'],
])('%s may import %s', (file, target) => {
  expect(complaints('borders', join(root, 'src', file), `import '${target}'`)).toEqual([])
})

const folder = mkdtempSync(join(tmpdir(), 'circles-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('what loads in a circle is used only when called', () => {
  // `early` reads both names while the file loads, `late` reads `trackers` only when called. So
  // one complaint is due: none for `late`, and none for `pure`, whose file imports just a type and
  // closes no circle.
  const code = `
    import { trackers } from './trackers.ts'
    import { pure } from './pure.ts'
    export const early = [trackers, pure]
    export const late = () => trackers`
  writeFileSync(join(folder, 'fields.ts'), code)
  // The circle runs from `fields.ts` over `trackers.ts` and `between.ts` back to `fields.ts`, by
  // way of an import across several lines and an `export *`.
  writeFileSync(
    join(folder, 'trackers.ts'),
    "import {\n  late,\n} from './between.ts'\nexport const trackers = () => late",
  )
  writeFileSync(join(folder, 'between.ts'), "export * from './fields.ts'")
  writeFileSync(join(folder, 'pure.ts'), "import type { late } from './fields.ts'\nexport const pure = 1")
  expect(complaints('circles', join(folder, 'fields.ts'), code)).toEqual([expect.stringContaining('trackers may not')])
})

test.each([
  ['data', 'fields/data', 'document.title', 'document'],
  ['data', 'fields/data', 'process.env', 'process'],
  ['data', 'fields/data', "import('node:fs')", 'node:fs'],
  ['server', 'fields/server', 'document.title', 'document'],
  ['browser', 'fields/store', 'process.env', 'process'],
])('the compiler of %s refuses in %s: %s', (side, place, expression, name) => {
  const file = join(root, 'src', place, 'tried.ts')
  const { config } = ts.readConfigFile(join(root, `tsconfig.${side}.json`), path => ts.sys.readFile(path))
  // Only the compiler options of the side are wanted; naming one file keeps the folders from being
  // searched.
  const { options } = ts.parseJsonConfigFileContent({ ...config, include: [], files: ['tried.ts'] }, ts.sys, root)
  const host = ts.createCompilerHost(options)
  // Taken out before they are replaced, or the replacements would call themselves without end.
  const { fileExists, getSourceFile } = host
  host.fileExists = path => path === file || fileExists(path)
  host.getSourceFile = (path, language, ...rest) =>
    path === file
      ? ts.createSourceFile(path, `export const tried = ${expression}`, language)
      : getSourceFile(path, language, ...rest)
  const program = ts.createProgram([file], options, host)
  const found = program.getSemanticDiagnostics(program.getSourceFile(file))
  // Exactly one fault is expected, so the rest of the line must compile.
  expect(found.map(({ messageText }) => ts.flattenDiagnosticMessageText(messageText, '\n'))).toEqual([
    expect.stringContaining(`'${name}'`),
  ])
})

test('every file is type-checked on some side', () => {
  const files = globSync('src/**/*.{ts,vue}', { cwd: root })
  // A file that several sides share counts once; a failure lists those that no side covers.
  const checked = new Set(sides.flatMap(side => filesOf(side, files)))
  expect(files.filter(file => !checked.has(file))).toEqual([])
})
