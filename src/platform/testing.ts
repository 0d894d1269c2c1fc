// For tests of every area: a real server and clients that speak with it.
export { Client } from './testing/server/client.ts'
export { testServer } from './testing/server/server.ts'
export { turnsDuring } from './testing/server/turns.ts'
export { Life, type LifeOfArea, Lives, type Period, step } from './testing/server/lives.ts'
