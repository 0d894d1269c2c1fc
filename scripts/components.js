// The names that a template may use without an import: the kit's, and what areas register.
import { globSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')
const kit = createRequire(import.meta.url)('vuetify/dist/json/importMap.json').components

const registered = globSync(['src/*/index.ts', 'src/*/ui/**/registered.ts'], { cwd: root }).flatMap(file =>
  [...readFileSync(join(root, file), 'utf8').matchAll(/^\s+'?(\w+)'?: (?:\(\) =>|\w+\()/gm)].map(([, name]) => name),
)

/** As the linter wants them: patterns of whole names. */
export const knownComponents = ['RouterLink', 'RouterView', ...Object.keys(kit), ...registered].map(name => `^${name}$`)
