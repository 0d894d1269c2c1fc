// Who may import what. The compiler keeps browser and Node out of `data`; these rules keep the rooms apart.
import { dirname, relative, resolve, sep } from 'node:path'
import { loads } from './circles.js'

const source = resolve(import.meta.dirname, '..', 'src')

/** Packages that know neither browser nor server. */
const pure = /^(@vue\/reactivity|zod|mingo|date-fns|clipper2-ts|jsts|concaveman|proj4|@turf\/|supercluster|fflate)/

const browserRooms = ['browser', 'index', 'offers', 'ui', 'store', 'engine', 'library']
const doors = ['data.ts', 'browser.ts', 'server.ts', 'testing.ts'].map(file => resolve(source, 'platform', file))

/** Area and room of a file: 'fields/data', 'platform/server'; the files at an area's door are rooms of their own. */
function place(file) {
  const steps = relative(source, file).split(sep)
  const area = steps[0]
  if (area === 'platform') {
    const side = steps.find(step => step === 'browser' || step === 'server') ?? steps.at(-1).replace(/\.ts$/, '')
    return { area, room: side === 'testing' ? 'server' : side === 'browser' || side === 'server' ? side : 'data' }
  }
  return { area, room: steps.length === 2 ? steps[1].replace(/\.\w+$/, '') : steps[1] }
}

const isSchemas = file => /[/\\]data[/\\](schemas|tables)([/\\]|\.ts$)/.test(file)

/** What is wrong with this import of one of our files; `lazy` for `import(…)`. */
function complaint(from, to, lazy) {
  const a = place(from)
  const b = place(to)
  // the page for builders shows what others hide
  if (a.room === 'page') return undefined
  if (a.area === 'app') {
    const said = b.area === 'platform' || b.area === 'app' || ['index', 'server', 'texts'].includes(b.room)
    return said ? undefined : '`app` only assembles: it imports the platform and what areas say of themselves'
  }
  if (b.area === 'app') return 'no area imports `app`'
  if (a.area === 'platform' && b.area !== 'platform') return '`platform` knows no area'
  if (a.room === 'data' && b.room !== 'data' && b.room !== 'texts')
    return '`data` imports only `data` and the pure platform'
  if (isSchemas(from) && b.area !== 'platform' && !isSchemas(to)) return 'schemas import only schemas and tables'
  if (a.room === 'server' && browserRooms.includes(b.room)) return 'the server never imports what runs in the browser'
  if (a.room !== 'server' && b.room === 'server') return 'only the server imports `server`'
  if (a.area !== b.area && b.area === 'platform' && !doors.includes(to))
    return `areas use the platform through its doors: ${doors.map(door => relative(source, door)).join(', ')}`
  if (a.area !== b.area && b.area !== 'platform' && b.room !== 'data' && b.room !== 'offers')
    return "an area uses another's `data` and `offers.ts`, nothing else of it"
  if (a.room === 'index' && b.room === 'offers') return 'no index.ts imports an offers.ts: it names too much at once'
  if (a.room === 'index' && !lazy && (to.endsWith('.vue') || ['store', 'engine', 'library'].includes(b.room)))
    return 'index.ts is loaded by every visitor: pages, dialogs and stores stand behind `() => import(…)`'
  return undefined
}

const borders = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const from = context.filename
    if (/\.test\.ts$/.test(from)) return {}
    const check = (node, lazy) => {
      const target = node?.value
      if (typeof target !== 'string') return
      let message
      if (target.startsWith('.')) message = complaint(from, resolve(dirname(from), target), lazy)
      else if (place(from).room === 'data' && !pure.test(target)) message = `\`data\` may not use the package ${target}`
      if (message) context.report({ node, message })
    }
    return {
      // types are gone when the program runs
      ImportDeclaration: node => node.importKind !== 'type' && check(node.source),
      ExportNamedDeclaration: node => node.exportKind !== 'type' && check(node.source),
      ExportAllDeclaration: node => node.exportKind !== 'type' && check(node.source),
      ImportExpression: node => check(node.source, true),
    }
  },
}

/**
 * Areas use each other both ways, so their files load in circles. That is sound as long as nothing from the circle is
 * needed before all of it has been loaded: which file comes first differs between browser, server and tests.
 */
const circles = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const from = context.filename
    const { scopeManager } = context.sourceCode
    return {
      ImportDeclaration(node) {
        if (node.importKind === 'type' || !String(node.source.value).startsWith('.')) return
        const early = node.specifiers.flatMap(specifier =>
          scopeManager
            .getDeclaredVariables(specifier)
            .flatMap(variable => variable.references)
            .filter(use => use.from.variableScope.type === 'module' && use.isValueReference !== false)
            .filter(use => use.identifier.parent.type !== 'ExportSpecifier'),
        )
        if (!early.length || !loads(resolve(dirname(from), node.source.value), from)) return
        for (const { identifier } of early)
          context.report({
            node: identifier,
            message: `${identifier.name} may not be there yet: its file loads this one. Use it when called, or move it to a file that imports less`,
          })
      },
    }
  },
}

export default { rules: { borders, circles } }
