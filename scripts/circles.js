import { readFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'

const known = new Map()

/** The files of ours that a file loads at its start. */
function imports(file) {
  let found = known.get(file)
  if (!found) {
    let code = ''
    try {
      code = readFileSync(file, 'utf8')
    } catch {
      // the compiler says so
    }
    const lines = code.matchAll(/^(?:import|export)\s+(?!type\b)(?:[^'";]*?\sfrom\s+)?'(\.[^']+\.(?:ts|vue))'/gm)
    known.set(file, (found = [...lines].map(line => resolve(dirname(file), line[1]))))
  }
  return found
}

/** Whether loading `file` loads `wanted` too, directly or by others. */
export function loads(file, wanted) {
  const seen = new Set([file])
  for (const each of seen) {
    if (each === wanted) return true
    for (const next of imports(each)) seen.add(next)
  }
  return false
}
