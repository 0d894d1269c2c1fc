import type { DatabaseSync } from 'node:sqlite'
import type { Change } from '../types.ts'

export interface Transactions {
  /**
   * Runs the body at once and commits it together with whatever else arrives in this turn of the event loop, since a
   * commit costs far more than a body. Just one of the two listeners is called, once that commit stands or has failed:
   * nothing a body did or saw may leave the server earlier. Listeners are called in order and write nothing themselves.
   */
  transact<R>(body: () => R, committed: (result: R, changes: Change[]) => void, failed: (error: unknown) => void): void
  /** Runs a part of a body. If it throws, its own writes are undone and the body may go on. */
  nested<R>(body: () => R): R
  /** Whether a body is running. */
  transacting(): boolean
  /** Tells of a write of the running body; forgotten if the write is undone. */
  noteChange(change: Change): void
  /** Runs the work when everything that can be read is committed: at once, or after the open commit. */
  settled(work: () => void): void
  /** Commits what is open, without waiting for its turn. */
  finish(): void
}

interface Call {
  changes: Change[]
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
    const changes = call.changes.length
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
      for (const call of told) call.answer = () => call.failed(error)
    }
    calls = broken = undefined
    telling = true
    for (const call of told) safely(() => call.answer())
    telling = false
    for (const work of waiting.splice(0)) safely(() => settled(work))
  }

  function settled(work: () => void) {
    if (calls || telling) waiting.push(work)
    else work()
  }

  return {
    transact(body, committed, failed) {
      if (running) throw new Error('A transaction is running already: use nested')
      if (telling) throw new Error('Others are still being told of the last commit: write in settled')
      const call: Call = { changes: [], answer: () => {}, failed }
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
