// npm start: the page is built where something changed since the last start, then the server runs in this process.
import { join } from 'node:path'
import { build } from './build.ts'
import { root } from './tools.ts'

console.log('Orvana is starting …')
const failure = await build()
if (failure) {
  console.error(failure)
  process.exit(1)
}
await import(join(root, 'src', 'app', 'server.ts'))
