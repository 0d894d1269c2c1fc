// Runs in a thread of its own: asks for a book again and again, so that whoever measures meanwhile reads none of it.
import { workerData } from 'node:worker_threads'
import { Client } from '../../src/platform/testing/server/client.ts'

export interface Asking {
  port: number
  token: string
  method: string
  asked: object
}
const { port, token, method, asked } = workerData as Asking

const client = await Client.connect(port)
await client.call('login', { resume: token })
for (;;) await client.call(method, asked)
