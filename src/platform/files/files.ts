import { collection, type Cursor, type DocumentOf } from '../documents/collection.ts'
import type { Options, Selector } from '../documents/types.ts'
import { Failure, unauthorized } from '../methods/failure.ts'
import { as, method } from '../methods/method.ts'
import { publication } from '../methods/publication.ts'
import { owned } from '../rights/owned.ts'
import type { Permission } from '../rights/permissions.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../rights/rights.ts'
import { date, flag, free, list, record, text, whole } from '../schema/schema.ts'
import { smallerThan } from '../schema/sizes.ts'

export const MEGABYTE = 1024 * 1024
export const LARGEST_FILE = 256 * MEGABYTE

/** What uploaders say of a file. The server itself writes whose it is and when it came. */
export interface FileMeta {
  user_id?: string
  company_id?: string
  uploaded?: Date
  context?: string
  context_id?: string
  [other: string]: unknown
}

const FileSchema = record({
  _id: text().optional(),
  name: text().max(255),
  type: text().max(150),
  size: whole().min(0).max(LARGEST_FILE),
  extension: text().max(20).optional(),
  isImage: flag(),
  isPDF: flag(),
  user_id: text().optional(),
  company_id: text().optional(),
  meta: free<FileMeta>(),
  deleted: date().optional(),
})

const declare = (name: string) =>
  collection(name, FileSchema, { grows: true, indexes: ['company_id', 'user_id', 'meta.context_id'] })
export type StoredFile = DocumentOf<ReturnType<typeof declare>>

/** A file on its way to the server. */
export interface Upload {
  start(): void
  pause(): void
  resume(): void
  abort(): void
  /** 0 to 100; reactive. */
  progress(): number
  on(event: 'start' | 'uploaded', told: (file: StoredFile) => void): Upload
  on(event: 'progress', told: (percent: number) => void): Upload
  on(event: 'error', told: (failure: Error) => void): Upload
  on(event: 'end', told: (failure: Error | undefined, file: StoredFile | undefined) => void): Upload
}

/** `streams` and `chunkSize` are chosen by the size of the file; callers name them "dynamic". */
export interface Sending {
  file: unknown
  meta?: FileMeta
  streams?: 'dynamic' | number
  chunkSize?: 'dynamic' | number
}

let send: (to: string, sending: Sending) => Upload = () => {
  throw new Error('Files are sent from the browser')
}
export function setSender(chosen: typeof send): void {
  send = chosen
}

/** What it takes to read files, and to add or remove them. */
export interface FileRights {
  see: Permission
  change: Permission
  /** The records whose files the caller sees, where his roles leave out some. */
  only?: () => readonly string[] | undefined
  /** The record of this id, if the caller may change it; `null` where files hang on none. */
  record: ((id: string) => object | undefined) | null
}

const all = new Map<string, FileCollection>()
export const fileCollections: ReadonlyMap<string, FileCollection> = all

/**
 * Files that people upload, each with its record. They carry the permission of the area that they belong to; a
 * collection that several areas share has theirs by the context that a file names.
 */
export class FileCollection {
  readonly name: string
  readonly route: string
  readonly documents: ReturnType<typeof declare>
  readonly PUB
  private readonly rights: FileRights | ReadonlyMap<string, FileRights>

  constructor(name: string, route: string, rights: FileRights | ReadonlyMap<string, FileRights>) {
    this.name = name
    this.route = route
    this.rights = rights
    this.documents = declare(name)
    /** The files of one kind of record, or of a single one. */
    this.PUB = publication(name, {
      args: [text().max(100).optional(), text().max(100).optional()],
      may: context => this.allows('see', { ...(context && { context }) }) || (!context && this.seen().length > 0),
    })
    all.set(name, this)
  }

  /** Whether the caller may do so with a file that says this of itself. */
  allows(what: 'see' | 'change', { context = '', context_id }: FileMeta): boolean {
    const rights = this.rightsFor(context)
    if (!rights || !userIsInRoleOrIsCompanyAdmin(rights[what])) return false
    const only = context_id && rights.only?.()
    return !only || only.includes(context_id)
  }

  /** Whether a file that says this of itself would hang on a record, if it has to, that the caller may change. */
  hasRecord({ context = '', context_id: id }: FileMeta): boolean {
    const rights = this.rightsFor(context)
    return rights?.record === null || (typeof id === 'string' && !!rights?.record(id))
  }

  private rightsFor(context: string): FileRights | undefined {
    return 'see' in this.rights ? this.rights : this.rights.get(context)
  }

  /** The condition for what the caller may see among the files of his farm. */
  visible(context?: string, contextId?: string): Selector {
    return {
      ...(context && { 'meta.context': context }),
      ...(!context && !('see' in this.rights) && { 'meta.context': { $in: this.seen() } }),
      ...(contextId && { 'meta.context_id': contextId }),
      $and: this.limits(),
    }
  }

  private limits(): Selector[] {
    if ('see' in this.rights) return [{}]
    const limits = [...this.rights].map(([context, { only }]) => {
      const ids = only?.()
      return ids ? { $or: [{ 'meta.context': { $ne: context } }, { 'meta.context_id': { $in: [...ids] } }] } : {}
    })
    return limits.length ? limits : [{}]
  }

  private seen(): string[] {
    return 'see' in this.rights ? [] : [...this.rights.keys()].filter(context => this.allows('see', { context }))
  }

  find(selector: Selector = {}, options: Options = {}): Cursor<StoredFile> {
    return this.documents.find(selector, options)
  }

  findOne(asked: string | Selector | undefined): StoredFile | undefined {
    return this.documents.findOne(asked)
  }

  /** The address of the file; with "?download=true" behind it the browser saves it. */
  link(file: Pick<StoredFile, '_id' | 'name'>): string {
    return `${this.route}/${file._id}/${encodeURIComponent(file.name)}`
  }

  remove({ _id }: { _id: string | readonly string[] }): Promise<number> {
    return FilesApi.remove.call({ collection: this.name, ids: typeof _id === 'string' ? [_id] : [..._id] })
  }

  insert(sending: Sending, autoStart = true): Upload {
    const upload = send(this.name, sending)
    if (autoStart) upload.start()
    return upload
  }
}

export const FilesApi = {
  begin: method('Orvana_FS_Begin', {
    args: [
      record({
        collection: text(),
        name: text().max(255),
        type: text().max(150),
        size: whole().min(0).max(LARGEST_FILE),
        meta: free<FileMeta>().check(smallerThan(10_000, 'common.badArguments')),
      }),
    ],
    may: 'signedIn',
    on: 'server',
    gives: as<string>(),
  }),
  finish: method('Orvana_FS_Finish', { args: [text()], may: 'signedIn', on: 'server', gives: as<StoredFile>() }),
  abandon: method('Orvana_FS_Abandon', { args: [text()], may: 'signedIn', on: 'server' }),
  remove: method('Orvana_FS_Remove', {
    args: [record({ collection: text(), ids: list(text()) })],
    may: 'signedIn',
    run({ collection: name, ids }) {
      const files = all.get(name)
      const found = files?.find(owned(ids)).fetch() ?? []
      if (!found.length) throw new Failure(404, 'common.notFound')
      if (!found.every(({ meta }) => files!.allows('change', meta))) throw unauthorized()
      return files!.documents.remove(owned(ids))
    },
  }),
}
