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
try {
  await import(join(root, 'src', 'app', 'server.ts'))
} catch (error) {
  if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
  console.error(`Port ${process.env.PORT || 3000} is taken. Choose another one: PORT=3001 npm start`)
  process.exit(1)
}
