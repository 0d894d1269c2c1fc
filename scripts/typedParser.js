import { dirname, join } from 'node:path'
import ts from 'typescript'
import { parser } from 'typescript-eslint'
import components from 'vue-eslint-parser'

/** The script that the parser of components makes of one, to read it with its types. */
function scriptOf(component) {
  let script = ''
  const noting = {
    parseForESLint(code, options) {
      if (!options.project) return parser.parseForESLint(code, options)
      script = code
      return parser.parseForESLint('', { ...options, project: undefined })
    },
  }
  components.parseForESLint(component, { filePath: 'a.vue', sourceType: 'module', project: 'any', parser: noting })
  return script
}

/** All files of a side, the scripts of its components among them. */
function readSide(project) {
  const { config } = ts.readConfigFile(project, ts.sys.readFile)
  const component = { extension: '.vue', isMixedContent: true, scriptKind: ts.ScriptKind.Deferred }
  const side = ts.parseJsonConfigFileContent(config, ts.sys, dirname(project), {}, project, undefined, [component])
  const options = { ...side.options, allowNonTsExtensions: true }
  const host = ts.createCompilerHost(options, true)
  const { readFile } = host
  host.readFile = path => {
    const text = readFile(path)
    return text !== undefined && path.endsWith('.vue') ? scriptOf(text) : text
  }
  return ts.createProgram(side.fileNames, options, host)
}

const sides = new Map()

/**
 * Reads all files of a side as one program. The linter's own way knows components only as a whole, so it works out all types
 * anew for each of them.
 */
export default {
  meta: { name: 'typed-parser' },
  parseForESLint(code, { project, ...options }) {
    if (!project) return parser.parseForESLint(code, options)
    const path = join(options.tsconfigRootDir, project)
    if (!sides.has(path)) sides.set(path, readSide(path))
    const side = sides.get(path)
    // the linter has mended it, or somebody is just writing it
    const isChanged = side.getSourceFile(options.filePath)?.text !== code
    return parser.parseForESLint(code, isChanged ? { ...options, project } : { ...options, programs: [side] })
  },
}
