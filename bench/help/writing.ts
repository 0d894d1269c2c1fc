// Runs in a thread of its own: somebody with a farm writes labels, reports measurements and sends files, each with the next
// number, and tells how far each of them was confirmed.
import { parentPort, workerData } from 'node:worker_threads'
import { Client } from '../../src/platform/testing/server/client.ts'

export interface Written {
  userId: string
  labels: number
  readings: number
  files: number
}

const { port, name } = workerData as { port: number; name: string }
const client = await Client.connect(port)
const { id: userId, token } = await client.call<{ id: string; token: string }>('createUser', {
  email: `${name}@bench.cz`,
  password: 'jaro-na-poli',
})
const key = await client.call<string>('Orvana_DeviceKeys_Get')
const confirmed: Written = { userId, labels: 0, readings: 0, files: 0 }
const begun = Math.floor(Date.now() / 1000) * 1000 - 86_400_000

async function send(path: string, by: string, method: string, body: string): Promise<void> {
  const headers = { authorization: `Bearer ${by}`, 'content-type': 'application/octet-stream' }
  const answer = await fetch(`http://127.0.0.1:${port}${path}`, { method, headers, body })
  if (!answer.ok) throw new Error(`${path} was answered with ${answer.status}`)
}

const write = {
  labels: (number: number) => client.call('Orvana_Labels_SubmitLabel', { title: String(number), color: '#123456' }),
  readings(number: number) {
    const channels = [{ channel: 'temp1', value: number % 30 }]
    const said = { station: 'zahrada', time: begun + number * 1000, channels }
    return send('/api/measurements', key, 'POST', JSON.stringify(said))
  },
  async files(number: number) {
    const text = String(number)
    const file = {
      collection: 'Orvana.FS.ParcelShapefiles',
      name: text,
      type: 'text/plain',
      size: text.length,
      meta: {},
    }
    const id = await client.call<string>('Orvana_FS_Begin', file)
    await send(`/upload/${id}?at=0`, token, 'PUT', text)
    await client.call('Orvana_FS_Finish', id)
  },
}

let isOver = false
async function goOn(what: keyof typeof write): Promise<void> {
  while (!isOver) {
    await write[what](confirmed[what] + 1)
    confirmed[what]++
  }
}
for (const what of ['labels', 'readings', 'files'] as const)
  goOn(what).catch((fault: unknown) => {
    if (!isOver) throw fault
  })

parentPort!.on('message', (said: 'how far?' | 'enough') => {
  isOver ||= said === 'enough'
  parentPort!.postMessage(confirmed)
})
parentPort!.postMessage(confirmed)
