// Runs in a thread of its own: asks the smallest question again and again, and tells how long its answer took at most.
import { parentPort, workerData } from 'node:worker_threads'
import { Client } from '../../src/platform/testing/server/client.ts'

const { port, token } = workerData as { port: number; token: string }
const client = await Client.connect(port)
await client.call('login', { resume: token })
let longest = 0
parentPort!.on('message', () => {
  parentPort!.postMessage(longest)
  longest = 0
})
parentPort!.postMessage(0)
for (;;) {
  const begun = performance.now()
  await client.call('Orvana_User_GetMyCompany')
  longest = Math.max(longest, performance.now() - begun)
  await new Promise(resolve => setTimeout(resolve, 2))
}
