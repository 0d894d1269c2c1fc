/*
 * Runs `texts.ts` and `uncalled.ts` as processes of their own on small trees written to a
 * temporary folder, and compares what they print. Each is copied there along with `tools.ts`, so
 * that it reads the tree around it. The last test writes nothing: it tries one lint rule, as the
 * project sets it, on a template held in a string.
 */
import { ESLint, Linter } from 'eslint'
import vue from 'eslint-plugin-vue'
import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import parser from 'vue-eslint-parser'
import { root } from './tools.ts'

const folder = mkdtempSync(join(tmpdir(), 'checks-'))
// Removes the link to `node_modules` as well, but not the packages behind it.
afterAll(() => rmSync(folder, { recursive: true }))

function write(file: string, content: string): void {
  mkdirSync(dirname(join(folder, file)), { recursive: true })
  writeFileSync(join(folder, file), content)
}

test('texts that nobody finds, or that are not there, are named', () => {
  for (const script of ['texts.ts', 'tools.ts']) cpSync(join(root, 'scripts', script), join(folder, 'scripts', script))
  write('src/barns/texts/cs.json', '{ "barns.title": "Stáje" }')
  // Czech in comments is no fault: the first line here and the first of `barns.ts` are missing
  // from the expected output.
  write('src/barns/ui/Barns.vue', '<!-- Stáje -->\n<h1>{{ t("barns.title") }}</h1>\n<p>Žádná stáj tu není</p>')
  write('src/barns/store/barns.ts', "// řazení\nt('barns.gone')")
  const { stdout, status } = spawnSync(process.execPath, [join(folder, 'scripts', 'texts.ts')], { encoding: 'utf8' })
  expect(stdout.trim().split('\n')).toEqual([
    'src/barns/store/barns.ts:2: "barns.gone" has no Czech text',
    "src/barns/ui/Barns.vue:3: this text belongs into the area's texts: <p>Žádná stáj tu není</p>",
    '2 faults in the texts',
  ])
  expect(status).toBe(1)
})

test('a function that nobody calls is named, unless callers outside the program need it', () => {
  const house = join(folder, 'house')
  for (const script of ['uncalled.ts', 'tools.ts'])
    cpSync(join(root, 'scripts', script), join(house, 'scripts', script))
  // Packages are looked up from the script's folder upwards, so the copy needs this link.
  // 'junction' matters on Windows only, where it takes no special rights.
  symlinkSync(join(root, 'node_modules'), join(house, 'node_modules'), 'junction')
  write(
    'house/src/barns/data/barns.ts',
    `export const Barns = collection('Barns', BarnsSchema, {
  finders: {
    findFull() {
      return this.find({ full: true })
    },
    findEmpty: () => [],
  },
})
export const roofOf = () => 'tin'
// roofOf is told of here
export function doorOf() {}`,
  )
  write('house/src/barns/ui/Barns.vue', '<p>{{ Barns.findFull() }} {{ doorOf() }}</p>')
  // A call from `given.ts` doesn't save `roofOf`, which is still named; `gateOf` isn't, though
  // nobody calls it.
  write('house/src/barns/data/given.ts', 'export const gateOf = () => roofOf()')
  const { stdout } = spawnSync(process.execPath, [join(house, 'scripts', 'uncalled.ts')], { encoding: 'utf8' })
  expect(stdout.trim().split('\n')).toEqual([
    'src/barns/data/barns.ts:6: nobody calls findEmpty',
    'src/barns/data/barns.ts:9: nobody calls roofOf',
    "2 uncalled: remove them, or give them to the area's given.ts",
  ])
})

test('a component that no area brings is refused', async () => {
  const { rules } = (await new ESLint({ cwd: root }).calculateConfigForFile('src/app/Frame.vue')) as {
    rules: Linter.RulesRecord
  }
  const rule = 'vue/no-undef-components'
  // With this one rule alone, no other can add messages to the list compared below.
  const config = { files: ['**/*.vue'], plugins: { vue }, languageOptions: { parser }, rules: { [rule]: rules[rule] } }
  const code =
    '<script setup></script><template><v-btn /><VOrvToolbar /><router-link to="/" /><barn-picture /></template>'
  const found = new Linter({ cwd: root }).verify(code, config as Linter.Config, { filename: 'Barns.vue' })
  expect(found.map(({ message }) => message)).toEqual([expect.stringContaining('barn-picture')])
})
