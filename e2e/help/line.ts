// A line between browsers and the farm that can be as bad as a signal in the field.
import { createServer, request, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { inflateRawSync } from 'node:zlib'
import WebSocket, { WebSocketServer } from 'ws'
import type { Farm } from './farm.ts'

interface Message {
  msg: string
  id?: string
  method?: string
}

export interface Line {
  /** The same farm by way of this line: `openPage(line.farm, …)`. */
  farm: Farm
  /** Nothing passes in either direction until it flows again; whatever was sent meanwhile then arrives. */
  stall(): void
  flow(): void
  /** Every link is lost now. New ones are refused until the line is up again; pages and files still come. */
  cut(): void
  mend(): void
  /** The next call of this method is carried out, but the line is cut ahead of its answer. Answers when that was. */
  loseAnswer(method: string): Promise<void>
  /** What the server says of this method arrives so many milliseconds late. */
  delayAnswer(method: string, milliseconds: number): void
  /** How often each method was called, repeated calls too. */
  calls: Map<string, number>
}

export async function openLine(farm: Farm): Promise<Line> {
  const links = new Set<() => void>()
  const losing = new Map<string, () => void>()
  const late = new Map<string, number>()
  const calls = new Map<string, number>()
  let flows = Promise.resolve()
  let release = () => {}
  let isCut = false

  const server = createServer((asked, answer) => void flows.then(() => pass(asked, answer)))
  function pass(asked: IncomingMessage, answer: ServerResponse): void {
    const { method, url, headers } = asked
    const onward = request(farm.url + url, { method, headers }, given => {
      void flows.then(() => {
        answer.writeHead(given.statusCode!, given.headers)
        given.pipe(answer)
      })
    })
    onward.on('error', () => answer.destroy())
    asked.pipe(onward)
  }

  const sockets = new WebSocketServer({ noServer: true })
  server.on('upgrade', (asked, socket, head) => {
    if (isCut) return socket.destroy()
    void flows.then(() => sockets.handleUpgrade(asked, socket, head, near => join(near)))
  })
  function join(near: WebSocket): void {
    const far = new WebSocket(`${farm.url.replace('http', 'ws')}/websocket`)
    const methods = new Map<string, string>()
    const end = () => {
      links.delete(end)
      near.terminate()
      far.terminate()
    }
    links.add(end)
    for (const side of [near, far]) {
      side.on('close', end)
      side.on('error', end)
    }
    const opened = new Promise<void>(resolve => far.on('open', resolve))
    let toFarm = opened
    near.on('message', data => {
      const text = (data as Buffer).toString()
      toFarm = toFarm
        .then(() => flows)
        .then(() => {
          const { msg, id, method } = JSON.parse(text) as Message
          if (msg === 'method') {
            methods.set(id!, method!)
            calls.set(method!, (calls.get(method!) ?? 0) + 1)
          }
          if (far.readyState === far.OPEN) far.send(text)
        })
    })
    let toPage = Promise.resolve()
    far.on('message', (data, isPacked) => {
      const text = (isPacked ? inflateRawSync(data as Buffer) : (data as Buffer)).toString()
      toPage = toPage
        .then(() => flows)
        .then(async () => {
          const answered = [JSON.parse(text) as Message | Message[]]
            .flat()
            .flatMap(({ msg, id }) => (msg === 'result' ? (methods.get(id!) ?? []) : []))
          const method = answered.find(name => losing.has(name) || late.has(name))
          const lose = method && losing.get(method)
          if (lose) {
            losing.delete(method)
            cut()
            return lose()
          }
          if (method && late.has(method)) await new Promise(resolve => setTimeout(resolve, late.get(method)))
          if (near.readyState === near.OPEN) near.send(data, { binary: isPacked })
        })
    })
  }

  await new Promise<void>(resolve => server.listen(0, resolve))
  const { port } = server.address() as AddressInfo
  const cut = () => {
    isCut = true
    links.forEach(end => end())
  }
  if (process.env.VITEST) {
    const { afterAll } = await import('vitest')
    afterAll(() => {
      release()
      cut()
      server.closeAllConnections()
      server.close()
    })
  }
  return {
    farm: { ...farm, url: `http://localhost:${port}` },
    stall() {
      flows = new Promise(resolve => (release = resolve))
    },
    flow: () => release(),
    cut,
    mend: () => void (isCut = false),
    loseAnswer: method => new Promise(resolve => losing.set(method, resolve)),
    delayAnswer: (method, milliseconds) => void late.set(method, milliseconds),
    calls,
  }
}
