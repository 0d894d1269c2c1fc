import type { AddressInfo } from 'node:net'
import { createAccount, runSignUp } from '../../accounts/server/logins.ts'
import { hashPassword } from '../../accounts/server/passwords.ts'
import { openServer } from '../../http/server/http.ts'
import { closeData, openPlatform } from '../../start/server/start.ts'
import { Client } from './client.ts'

const PASSWORD = 'jaro-na-poli'
let hash: string | undefined

/** The real server on a free port, with its documents in memory or in the folder. */
export async function testServer(folder?: string) {
  openPlatform(folder)
  const server = await openServer({ html: () => '<!doctype html>' }, 0, '127.0.0.1')
  const { port } = server.server.address() as AddressInfo
  const clients: Client[] = []
  const connect = async (headers?: Record<string, string>) => {
    const client = await Client.connect(port, headers)
    clients.push(client)
    return client
  }
  return {
    port,
    connect,
    /** A new account, signed in; `given` puts a colleague into an existing company with his roles. */
    async person(email: string, given: Record<string, unknown> = {}): Promise<Client> {
      hash ??= await hashPassword(PASSWORD)
      const id = createAccount({ email, profile: { name: email.split('@')[0] } }, hash, given)
      await runSignUp(id)
      const client = await connect()
      await client.signIn(email, PASSWORD)
      return client
    },
    async close() {
      clients.forEach(client => client.close())
      await server.close()
      closeData()
    },
  }
}
