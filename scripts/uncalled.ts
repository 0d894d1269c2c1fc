// npx node scripts/uncalled.ts: the program calls every function that it exports or keeps in a table. What only callers
// outside it need stands in the `given.ts` of its area.
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import ts from 'typescript'
import { root } from './tools.ts'

const isOutside = (file: string) => /[\\/](given|testFarm)\.ts$|\.test\.ts$|[\\/]testing\b/.test(file)
const sources = globSync('src/**/*.{ts,js,vue}', { cwd: root })
  .filter(file => !isOutside(file))
  .map(file => ({ file, code: readFileSync(join(root, file), 'utf8') }))

/** How often the program says each word. Who only passes a function on does not call it. */
const said = new Map<string, number>()
for (const { code } of sources) {
  const bare = code
    .replace(/\/\*[\s\S]*?\*\/|(?<![:'"`\w])\/\/.*/g, '')
    .replace(/^export (type )?\{[^}]*\} from .*/gm, '')
  for (const [word] of bare.matchAll(/[\w$]+/g)) said.set(word, (said.get(word) ?? 0) + 1)
}

let faults = 0
function ask(name: ts.Node | undefined, times = 1): void {
  if (!name || !ts.isIdentifier(name) || said.get(name.text)! > times) return
  const source = name.getSourceFile()
  const { line } = source.getLineAndCharacterOfPosition(name.getStart())
  console.log(`${source.fileName}:${line + 1}: nobody calls ${name.text}`)
  faults++
}

/** The functions of a table, such as a collection's finders. */
function askMembers(node: ts.Node): void {
  if (ts.isMethodDeclaration(node)) ask(node.name)
  // what every document carries is no matter of its collection's callers
  const isCarried = ts.isPropertyAssignment(node) && node.name.getText() === 'helpers'
  if (ts.isFunctionLike(node) || ts.isClassLike(node) || isCarried) return
  if (ts.isShorthandPropertyAssignment(node)) ask(node.name, 2)
  if (ts.isPropertyAssignment(node) && ts.isArrowFunction(node.initializer)) ask(node.name)
  ts.forEachChild(node, askMembers)
}

for (const { file, code } of sources) {
  // what the platform offers serves tests too, and a farm's life in them is read as a whole
  if (!file.endsWith('.ts') || /^src.platform\b|[\\/]life\w*\.ts$/.test(file)) continue
  for (const statement of ts.createSourceFile(file, code, ts.ScriptTarget.Latest, true).statements) {
    if (!/^export (?!default)/.test(statement.getText())) continue
    if (ts.isFunctionDeclaration(statement) || ts.isClassDeclaration(statement)) ask(statement.name)
    if (!ts.isVariableStatement(statement)) continue
    // methods and collections are there for whoever names them on the wire
    if (!/\b(method|publication|collection)\(|Api = /.test(statement.getText()))
      for (const { name } of statement.declarationList.declarations) ask(name)
    // screens find what a store offers by its name
    if (/^src.\w+.(data|server)\b/.test(file)) askMembers(statement)
  }
}

console.log(
  faults ? `${faults} uncalled: remove them, or give them to the area's given.ts` : 'all functions are called',
)
process.exit(faults ? 1 : 0)
