// An import from an area's offers becomes one from the very file. The program does the same either way; but files that
// are put together for a quick start would bring everything that stands beside them in the offers.
import { readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import type { Plugin } from 'vite'

type Origin = { file: string; name: string }
const known = new Map<string, Map<string, Origin>>()

const specifiers = (list: string) =>
  list
    .replace(/\/\/.*|\/\*[^]*?\*\//g, '')
    .split(',')
    .map(each => each.trim())
    .filter(Boolean)
/** "default as Picker" is known inside as "default", outside as "Picker". */
const names = (specifier: string) => specifier.split(/\s+as\s+/) as [inside: string, outside?: string]

/** Where each thing that a file gives comes from. */
function originsOf(file: string): Map<string, Origin> {
  const before = known.get(file)
  if (before) return before
  const found = new Map<string, Origin>()
  known.set(file, found)
  const code = readFileSync(file, 'utf8')
  for (const [, name] of code.matchAll(/^export (?:async )?(?:const|let|function\*?|class) (\w+)/gm))
    found.set(name!, { file, name: name! })
  for (const [, list, path] of code.matchAll(/^export (\*|\{[^}]*\}) from '(\.[^']+)'/gm)) {
    const target = join(dirname(file), path!)
    const given = target.endsWith('.ts') ? originsOf(target) : undefined
    if (list === '*') given?.forEach((origin, name) => found.set(name, origin))
    else
      for (const specifier of specifiers(list!.slice(1, -1))) {
        const [inside, outside = inside] = names(specifier)
        found.set(outside, given?.get(inside) ?? { file: target, name: inside })
      }
  }
  return found
}

export function straight(code: string, file: string): string {
  return code.replace(/^import \{([^}]*)\} from '(\.[^']*\/offers\.ts)'/gm, (_, list: string, path: string) => {
    const origins = originsOf(join(dirname(file), path))
    const imports = specifiers(list).map(specifier => {
      if (specifier.startsWith('type ')) return `import type { ${specifier.slice(5)} } from '${path}'`
      const [inside, outside = inside] = names(specifier)
      const origin = origins.get(inside)
      if (!origin) return `import { ${specifier} } from '${path}'`
      const from = relative(dirname(file), origin.file).replaceAll('\\', '/')
      return `import { ${origin.name} as ${outside} } from '${from.startsWith('.') ? from : `./${from}`}'`
    })
    return imports.join(';')
  })
}

export const straightToOffers: Plugin = {
  name: 'straight-to-offers',
  apply: 'build',
  enforce: 'pre',
  buildStart: () => known.clear(),
  transform(code, id) {
    if (!/[\\/]src[\\/].*\.(ts|vue)$/.test(id)) return undefined
    const changed = straight(code, id)
    return changed === code ? undefined : { code: changed, map: null }
  },
}
