// Who may import what. The compiler keeps browser and Node out of `data`; this rule keeps the rooms apart.
import { dirname, relative, resolve, sep } from 'node:path'

const source = resolve(import.meta.dirname, '..', 'src')

/** Packages that know neither browser nor server. */
const pure = /^(@vue\/reactivity|zod|mingo|date-fns|clipper2-ts|jsts|concaveman|proj4|i18next|@turf\/|supercluster|fflate)/

/** Area and room of a file: 'fields/data', 'platform/server'; the files at an area's door are rooms of their own. */
function place(file) {
  const steps = relative(source, file).split(sep)
  const area = steps[0]
  if (area === 'platform') {
    const side = steps.find(s => s === 'browser' || s === 'server') ?? steps.at(-1).replace(/\.ts$/, '').replace('testing', 'server')
    return { area, room: side === 'browser' || side === 'server' ? side : 'data' }
  }
  return { area, room: steps.length === 2 ? steps[1].replace(/\.\w+$/, '') : steps[1] }
}

const isSchemas = file => /[/\\]data[/\\](schemas|tables)([/\\]|\.ts$)/.test(file)

function complaint(from, to, lazy) {
  const a = place(from)
  const b = place(to)
  if (b.area === 'app' && a.area !== 'app') return 'no area imports `app`'
  if (a.area === 'app') return b.area === 'platform' || b.area === 'app' || ['index', 'server', 'texts'].includes(b.room) ? undefined : '`app` only assembles: it imports the platform and what areas say of themselves'
  if (a.area === 'platform' && b.area !== 'platform') return '`platform` knows no area'
  if (a.room === 'data' && b.room !== 'data' && b.room !== 'texts') return '`data` imports only `data` and the pure platform'
  if (isSchemas(from) && b.area !== 'platform' && !isSchemas(to)) return 'schemas import only schemas and tables'
  if (a.room === 'server' && ['ui', 'store', 'browser', 'index', 'offers', 'engine'].includes(b.room)) return 'the server never imports what runs in the browser'
  if (a.room !== 'server' && b.room === 'server') return 'only the server imports `server`'
  if (a.area !== b.area && b.area !== 'platform' && b.room !== 'data' && b.room !== 'offers') return "an area uses another's `data` and `offers.ts`, nothing else of it"
  if (a.room === 'index' && !lazy && b.room === 'offers') return 'no index.ts imports an offers.ts: what it names would load at the start'
  return undefined
}

const borders = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const from = context.filename
    const check = (node, lazy, typesOnly) => {
      const target = node?.value
      if (typeof target !== 'string') return
      if (!target.startsWith('.')) {
        const data = place(from).room === 'data' && !/\.test\.ts$/.test(from)
        if (data && !typesOnly && !pure.test(target)) context.report({ node, message: `\`data\` may not use the package ${target}` })
        return
      }
      if (/\.test\.ts$/.test(from)) return
      const message = complaint(from, resolve(dirname(from), target), lazy || typesOnly)
      if (message) context.report({ node, message })
    }
    return {
      ImportDeclaration: n => check(n.source, false, n.importKind === 'type'),
      ExportNamedDeclaration: n => check(n.source, false, n.exportKind === 'type'),
      ExportAllDeclaration: n => check(n.source, false, n.exportKind === 'type'),
      ImportExpression: n => check(n.source, true, false),
    }
  },
}

export default { rules: { borders } }
