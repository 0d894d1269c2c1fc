import { AsyncResource } from 'node:async_hooks'
import type { DatabaseSync } from 'node:sqlite'
import type { Caller } from '../../rights/caller.ts'
import type { Change } from '../types.ts'

export interface Transactions {
  /**
   * Runs the body at once and commits it together with whatever else arrives in this turn of the event loop, since a
   * commit costs far more than a body. Just one of the two listeners is called, once that commit stands or has failed:
   * nothing a body did or saw may leave the server earlier. Listeners are called in order and write nothing themselves.
   */
  transact<R>(body: () => R, committed: (result: R, changes: Noted[]) => void, failed: (error: unknown) => void): void
  /** Runs a part of a body. If it throws, its own writes are undone and the body may go on. */
  nested<R>(body: () => R): R
  /** Whether a body is running. */
  transacting(): boolean
  /** Whether the running body has done anything so far, or left it for after the commit. */
  hasWritten(): boolean
  /** Runs the work once what the running body has written stands; never if it is undone. */
  afterCommit(work: () => void): void
  /** What the running body has written so far. */
  written(): readonly Noted[]
  /** Tells of a write of the running body; forgotten if the write is undone. */
  noteChange(change: Noted): void
  /** Runs the work when everything that can be read is committed: at once, or after the open commit. */
  settled(work: () => void): void
  /** Commits what is open, without waiting for its turn. */
  finish(): void
}

/** A change with the one whose work it is. */
export interface Noted extends Change {
  by?: Caller
}

interface Call {
  changes: Noted[]
  later: (() => void)[]
  answer(): void
  failed(error: unknown): void
}

type Database = Pick<DatabaseSync, 'prepare' | 'isTransaction'>

/** `undone` is called whenever writes have been undone, for what must outlast them. */
export function transactions(database: Database, undone: () => void = () => {}): Transactions {
  const prepared = (sql: string) => {
    const statement = database.prepare(sql)
    return () => void statement.run()
  }
  const begin = prepared('BEGIN IMMEDIATE')
  const commit = prepared('COMMIT')
  const rollback = prepared('ROLLBACK')
  const mark = prepared('SAVEPOINT body')
  const keep = prepared('RELEASE body')
  const undo = prepared('ROLLBACK TO body')

  let calls: Call[] | undefined // of the open commit
  let running: Call | undefined
  let telling = false
  let broken: { error: unknown } | undefined // the database has dropped the open transaction by itself
  const waiting: (() => void)[] = []

  function nested<R>(body: () => R): R {
    const call = running
    if (!call) throw new Error('Only a part of a transaction can be nested')
    if (broken) throw broken.error
    const [changes, later] = [call.changes.length, call.later.length]
    mark()
    try {
      const result = body()
      if (isPromise(result)) {
        result.then(undefined, () => {}) // it fails below
        throw new Error('A transaction never waits: its body may not be async')
      }
      keep()
      return result
    } catch (error) {
      call.changes.length = changes
      call.later.length = later
      if (database.isTransaction) {
        undo()
        keep()
        undone()
      } else broken ??= { error }
      throw error
    }
  }

  function finish() {
    if (!calls) return
    const told = calls
    try {
      if (broken) throw broken.error
      commit()
    } catch (error) {
      if (database.isTransaction) rollback()
      safely(undone)
      for (const call of told) {
        call.answer = () => call.failed(error)
        call.later = []
      }
    }
    calls = broken = undefined
    telling = true
    for (const call of told) safely(() => call.answer())
    telling = false
    for (const work of [...told.flatMap(call => call.later), ...waiting.splice(0)]) safely(() => settled(work))
  }

  function settled(work: () => void) {
    // it stays the work of whoever asked for it
    if (calls || telling) waiting.push(AsyncResource.bind(work))
    else work()
  }

  return {
    transact(body, committed, failed) {
      if (running) throw new Error('A transaction is running already: use nested')
      if (telling) throw new Error('Others are still being told of the last commit: write in settled')
      const call: Call = { changes: [], later: [], answer: () => {}, failed }
      if (!calls) {
        try {
          begin()
        } catch (error) {
          failed(error)
          return
        }
        calls = []
        setImmediate(finish)
      }
      calls.push(call)
      running = call
      try {
        const result = nested(body)
        call.answer = () => committed(result, call.changes)
      } catch (error) {
        call.answer = () => failed(error)
      } finally {
        running = undefined
      }
    },
    nested,
    transacting: () => running !== undefined,
    hasWritten: () => running !== undefined && running.changes.length + running.later.length > 0,
    written: () => running?.changes ?? [],
    afterCommit(work) {
      if (running) running.later.push(work)
      else settled(work)
    },
    noteChange(change) {
      if (!running) throw new Error('Documents are written in transactions only')
      running.changes.push(change)
    },
    settled,
    finish,
  }
}

const isPromise = (value: unknown): value is PromiseLike<unknown> =>
  typeof (value as PromiseLike<unknown> | undefined)?.then === 'function'

/** One listener's fault must not keep the others from their answers. */
function safely(work: () => void) {
  try {
    work()
  } catch (error) {
    console.error(error)
  }
}
