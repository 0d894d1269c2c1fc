import { spawn } from 'node:child_process'
import { createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..', '..')

export interface Server {
  port: number
  /** One for all people of the sample farm, as the server prints it. */
  password: string
  /** Answers once the server is gone. */
  end(signal?: NodeJS.Signals): Promise<void>
}

async function freePort(): Promise<number> {
  const server = createServer()
  await new Promise<void>(resolve => server.listen(0, resolve))
  const { port } = server.address() as AddressInfo
  await new Promise(resolve => server.close(resolve))
  return port
}

/** Runs the program on this data folder; answers once it has said its address and sign-in. */
export async function startServer(folder: string, port?: number, env: NodeJS.ProcessEnv = {}): Promise<Server> {
  port ??= await freePort()
  const server = spawn(process.execPath, [join(root, 'src', 'app', 'server.ts')], {
    cwd: root,
    env: { ...process.env, TZ: 'Europe/Prague', NODE_NO_WARNINGS: '1', ...env, PORT: String(port), DATA_DIR: folder },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const ended = new Promise<void>(resolve => server.on('exit', () => resolve()))
  let printed = ''
  const password = await new Promise<string>((resolve, reject) => {
    const hear = (chunk: Buffer) => {
      printed += chunk.toString()
      const found = /http:\S+\s[^]*?heslo\s+(\S+)\s/.exec(printed)
      if (found) resolve(found[1]!)
    }
    server.stdout.on('data', hear)
    server.stderr.on('data', hear)
    void ended.then(() => reject(new Error(`The server did not start:\n${printed}`)))
  })
  return {
    port,
    password,
    end(signal = 'SIGTERM') {
      server.kill(signal)
      return ended
    },
  }
}
