import { createReadStream, existsSync, mkdirSync, rmSync } from 'node:fs'
import { open, readFile, rename, stat, unlink, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { NEW, newFarmSince } from '../../accounts/server/newFarms.ts'
import { newToken } from '../../accounts/server/passwords.ts'
import { collection, type DocumentOf } from '../../documents/collection.ts'
import { randomId } from '../../documents/ids.ts'
import { same } from '../../documents/selector.ts'
import { settled } from '../../documents/server/engine.ts'
import type { Selector } from '../../documents/types.ts'
import { route } from '../../http/server/routes.ts'
import { answer, publish } from '../../link/server/bodies.ts'
import { Failure, unauthorized } from '../../methods/failure.ts'
import { currentCaller } from '../../rights/caller.ts'
import { owned } from '../../rights/owned.ts'
import { date, record, text, whole } from '../../schema/schema.ts'
import { settings } from '../../settings/server/settings.ts'
import { fileCollections, type FileMeta, FilesApi, MEGABYTE, type StoredFile } from '../files.ts'
import { freeMegabytes, mustHaveDisk, takeDisk } from './disk.ts'

interface Coming {
  userId: string
  farm: Selector
  collection: string
  name: string
  type: string
  size: number
  meta: FileMeta
  received: number
  begun: number
}

/** Uploads under way. A restart ends them, so nothing but their half files has to be cleared. */
const coming = new Map<string, Coming>()
const HOUR = 3_600_000
/** Of one farm, far more than anybody drops on a page: what is begun and never sent fills the memory. */
const MOST_COMING = 1000

const folder = (...steps: string[]) => join(settings.dataDir, 'files', ...steps)
const pathOf = (collection: string, id: string) => folder(collection.replace(/[^\w.-]/g, '_'), id)

/** Only pictures and PDF open in the browser; a page or a drawing could run a script in our name. */
const SHOWN = /^(image\/(png|jpeg|gif|webp|avif|bmp)|application\/pdf)$/

function recordOf({ name, type, size, meta }: Pick<Coming, 'name' | 'type' | 'size' | 'meta'>) {
  const { userId, user } = currentCaller()
  const extension = extname(name).slice(1).toLowerCase()
  const owner = { user_id: userId, ...(user?.companyId && { company_id: user.companyId }) }
  return {
    name,
    type: type || 'application/octet-stream',
    size,
    // "zápis z porady. další text" has none
    ...(/^\w{1,10}$/.test(extension) && { extension }),
    isImage: type.startsWith('image/') && SHOWN.test(type),
    isPDF: type === 'application/pdf',
    ...owner,
    meta: { ...meta, ...owner, uploaded: new Date() },
  }
}

const collectionOf = (name: string) => {
  const found = fileCollections.get(name)
  if (!found) throw new Failure(404, 'common.notFound')
  return found
}

function mine(id: string): Coming {
  const upload = coming.get(id)
  if (!upload || upload.userId !== currentCaller().userId) throw new Failure(404, 'common.uploadLost')
  return upload
}

async function forget(id: string): Promise<void> {
  coming.delete(id)
  await unlink(folder('coming', id)).catch(() => {})
}

/** A file that hangs on nothing, or on another farm's record, would be found by nobody and kept for ever. */
function mustBeTaken(collection: string, meta: FileMeta): void {
  const files = collectionOf(collection)
  if (!files.allows('change', meta)) throw unauthorized()
  if (!files.hasRecord(meta)) throw new Failure(404, 'common.notFound')
}

const farmHere = (): Selector => {
  const { userId, user } = currentCaller()
  return user?.companyId ? { company_id: user.companyId } : { user_id: userId }
}

/** Bytes of all the files of a company, or of a person without one: to add them up for each new file takes ever longer. */
const FilesKept = collection(
  'FilesKept',
  record({
    _id: text().optional(),
    bytes: whole(),
    /** Of a farm that was new with its first file. */
    founded: date().optional(),
  }),
  { indexes: ['founded'] },
)

const idOf = (farm: Selector) => Object.values(farm)[0] as string

function keptOf(farm: Selector): DocumentOf<typeof FilesKept> {
  const _id = idOf(farm)
  const known = FilesKept.findOne(_id)
  if (known) return known
  const files = [...fileCollections.values()].flatMap(({ documents }) => documents.find(farm).frozen())
  const bytes = files.reduce((sum, { size }) => sum + size, 0)
  FilesKept.insert({ _id, bytes, founded: newFarmSince(currentCaller().user ?? {}) })
  return FilesKept.findOne(_id)!
}

function countKept({ company_id, user_id }: StoredFile, bytes: number): void {
  if (bytes) FilesKept.update({ _id: { $in: [company_id, user_id] } }, { $inc: { bytes } }, { multi: true })
}

/** One farm could otherwise fill the disk for all; what is on its way counts too. */
function mustHaveRoom(farm: Selector, size: number): void {
  const { bytes, founded } = keptOf(farm)
  const theirs = [...coming.values()].filter(upload => same(upload.farm, farm))
  const total = theirs.reduce((sum, upload) => sum + upload.size, bytes + size)
  const most = settings.farmFilesMegabytes * MEGABYTE
  if (total > most) throw new Failure(413, 'common.farmFilesFull')
  const age = Date.now() - Number(founded ?? 0)
  if (age >= NEW) return
  // somebody may found any number of them: the more the others have sent, the less is left for one, and there is always some
  const sent = theirs.reduce((sum, { received }) => sum + received, bytes)
  const left = (freeMegabytes() - settings.freeDiskMegabytes) * MEGABYTE + sent
  if (total > Math.min(most * Math.max(PART_OF_NEW, age / NEW), left / 5))
    throw new Failure(413, 'common.newFarmFilesFull')
}
/** What a farm has on its first day: a thousand megabytes hold its land and the photos of its papers. */
const PART_OF_NEW = 1 / 20

answer(FilesApi.begin, async ({ collection, ...file }) => {
  mustBeTaken(collection, file.meta)
  for (const [id, { begun }] of coming) if (Date.now() - begun > 12 * HOUR) await forget(id)
  const farm = farmHere()
  const theirs = [...coming].filter(([, upload]) => same(upload.farm, farm))
  if (theirs.length >= MOST_COMING) await forget(theirs[0]![0])
  mustHaveDisk(file.size)
  mustHaveRoom(farm, file.size)
  const id = newToken()
  mkdirSync(folder('coming'), { recursive: true })
  await writeFile(folder('coming', id), '')
  // half a sign, as a cut name ends with, would break every address of the file
  const name = file.name.replace(/\p{Surrogate}/gu, '')
  coming.set(id, { ...file, name, collection, userId: currentCaller().userId!, farm, received: 0, begun: Date.now() })
  return id
})

route('PUT', '/upload/:id', 'signedIn', async request => {
  const { id } = request.params as { id: string }
  const upload = mine(id)
  const at = Number((request.query as { at?: string }).at)
  // a piece whose answer was lost comes again
  if (at !== upload.received) return { received: upload.received }
  const file = await open(folder('coming', id), 'r+')
  const body = request.body as Readable
  let end = at
  try {
    for await (const piece of body.iterator({ destroyOnReturn: false })) {
      const bytes = piece as Buffer
      if (end + bytes.length > upload.size) throw new Failure(413, 'common.fileTooLarge')
      takeDisk(bytes.length)
      await file.write(bytes, 0, bytes.length, end)
      end += bytes.length
    }
  } catch (failure) {
    // a line that broke off goes on later, what was refused does not
    if (failure instanceof Failure) await forget(id)
    // the sender reads why once all of it has left him
    body.resume()
    throw failure
  } finally {
    await file.close()
  }
  // a piece that was given up and sent anew may still arrive after later ones
  upload.received = Math.max(upload.received, end)
  return { received: upload.received }
})

answer(FilesApi.finish, async id => {
  const upload = mine(id)
  if (upload.received !== upload.size) throw new Failure(409, 'common.uploadLost')
  // a large one takes a while, and its record may be gone by now
  mustBeTaken(upload.collection, upload.meta)
  const { documents } = collectionOf(upload.collection)
  const stored = randomId()
  mkdirSync(folder(upload.collection.replace(/[^\w.-]/g, '_')), { recursive: true })
  await rename(folder('coming', id), pathOf(upload.collection, stored))
  coming.delete(id)
  documents.insert({ ...recordOf(upload), _id: stored })
  return documents.findOne(stored)!
})

answer(FilesApi.abandon, async id => {
  mine(id)
  await forget(id)
})

/** Keeps a file that the server itself has made, for its caller. */
export async function storeFile(
  collection: string,
  file: { name: string; type: string; data: Uint8Array; meta?: FileMeta },
): Promise<StoredFile> {
  const { documents } = collectionOf(collection)
  const id = randomId()
  const path = pathOf(collection, id)
  mkdirSync(join(path, '..'), { recursive: true })
  await writeFile(path, file.data)
  documents.insert({ ...recordOf({ ...file, meta: file.meta ?? {}, size: file.data.length }), _id: id })
  return documents.findOne(id)!
}

export const fileData = (collection: string, id: string): Promise<Buffer> => readFile(pathOf(collection, id))

let opened = false

/** Once all areas are known: publications, downloads, and the end of files whose record is gone. */
export function openFiles(): void {
  if (opened) return
  opened = true
  rmSync(folder('coming'), { recursive: true, force: true })
  for (const files of fileCollections.values()) {
    const { name, route: address, documents, PUB } = files
    publish(PUB, (context, contextId) => documents.find(files.visible(context, contextId)))
    documents.after.insert.push(file => countKept(file, file.size))
    documents.after.remove.push(file => countKept(file, -file.size))
    documents.after.remove.push(({ _id }) => settled(() => void unlink(pathOf(name, _id)).catch(console.error)))
    route('GET', `${address}/:id/:name`, 'signedIn', async (request, reply) => {
      const found = documents.findOne(owned((request.params as { id: string }).id))
      const path = found && files.allows('see', found.meta) && pathOf(name, found._id)
      if (!path || !existsSync(path)) return reply.code(404).send({ error: 404, reason: 'common.notFound' })
      // a file never changes, but who may read it does: the browser keeps it, and asks each time whether it still may
      const tag = `"${found._id}"`
      void reply.header('cache-control', 'private, no-cache').header('etag', tag)
      if (request.headers['if-none-match'] === tag) return reply.code(304).send()
      const shown = SHOWN.test(found.type) && (request.query as { download?: string }).download !== 'true'
      const kind = shown ? 'inline' : 'attachment'
      return reply
        .header('content-type', shown ? found.type : 'application/octet-stream')
        .header('content-length', (await stat(path)).size)
        .header('content-disposition', `${kind}; filename*=UTF-8''${encodeURIComponent(found.name)}`)
        .send(createReadStream(path))
    })
  }
}
