/*
 * Runs `transactions` against a fresh in-memory SQLite database and checks who is told what, in
 * which order, and which rows remain. Calls made without an `await` between them share one open
 * commit, which runs in a `setImmediate` callback. Awaiting `turn()` queues behind that callback,
 * so the answers have arrived when the test goes on. Listeners append to `told`, making its order
 * the order of the answers.
 */
import { DatabaseSync } from 'node:sqlite'
import { setImmediate as turn } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { transactions, type Transactions } from './transactions.ts'

let database: DatabaseSync
let work: Transactions
let told: string[]

beforeEach(() => {
  database = new DatabaseSync(':memory:')
  // The deferred reference lets a bad row in and fails only at COMMIT. The trigger's ROLLBACK ends
  // the whole transaction, savepoints included, not just the statement.
  database.exec(`
    CREATE TABLE farms (name TEXT PRIMARY KEY);
    CREATE TABLE fields (name TEXT, farm TEXT REFERENCES farms DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER lost BEFORE INSERT ON farms WHEN new.name = 'disk full' BEGIN SELECT raise(ROLLBACK, 'disk full'); END`)
  work = transactions(database)
  told = []
})

/**
 * The change is noted before the insert, so a refused insert leaves a note that `nested` has to
 * cut off again.
 */
const write = (name: string) => {
  work.noteChange({ collection: 'farms', id: name })
  database.prepare('INSERT INTO farms VALUES (?)').run(name)
}
const stored = () =>
  database
    .prepare('SELECT name FROM farms')
    .all()
    .map(row => row.name)
const call = (name: string, body: () => unknown) =>
  work.transact(
    body,
    (result, changes) => told.push(`${name}: ${result as string} [${changes.map(change => change.id).join()}]`),
    error => told.push(`${name} failed: ${(error as Error).message}`),
  )

test('calls stand together, each for itself, and answers wait for the commit', async () => {
  call('one', () => write('a'))
  call('two', () => {
    write('b')
    throw new Error('refused')
  })
  call('three', () => {
    write('c')
    // 'a' is taken by call one, whose row is visible in the shared transaction. Undoing the part
    // shortens the changes from [c,d,a] to [c], and 'e' then makes it [c,e].
    expect(() => work.nested(() => (write('d'), write('a')))).toThrow('UNIQUE')
    write('e')
    return 'done'
  })
  work.settled(() => told.push('settled'))
  expect(told).toEqual([])
  await turn()
  expect(told).toEqual(['one: undefined [a]', 'two failed: refused', 'three: done [c,e]', 'settled'])
  expect(stored()).toEqual(['a', 'c', 'e'])
  work.settled(() => told.push('at once'))
  expect(told.at(-1)).toBe('at once')
})

test('what is left for after the commit is done then, and never for what was undone', async () => {
  const leave = (name: string) => work.afterCommit(() => told.push(`after ${name}`))
  call('one', () => {
    write('a')
    leave('a')
    expect(() =>
      work.nested(() => {
        leave('part')
        throw new Error('undone')
      }),
    ).toThrow('undone')
  })
  call('two', () => {
    leave('b')
    throw new Error('refused')
  })
  await turn()
  expect(told).toEqual(['one: undefined [a]', 'two failed: refused', 'after a'])
  // With no body running and no commit open, the work runs at once.
  leave('nothing')
  expect(told.at(-1)).toBe('after nothing')
  call('three', () => {
    database.exec(`INSERT INTO fields VALUES ('meadow', 'no such farm')`)
    leave('c')
  })
  await turn()
  expect(told.at(-1)).toBe('three failed: FOREIGN KEY constraint failed')
})

test('a commit that fails takes every call of its group with it', async () => {
  call('one', () => write('a'))
  call('two', () => database.exec(`INSERT INTO fields VALUES ('meadow', 'no such farm')`)) // noticed at the commit
  await turn()
  expect(told).toEqual(['one failed: FOREIGN KEY constraint failed', 'two failed: FOREIGN KEY constraint failed'])
  expect(stored()).toEqual([])
  call('later', () => write('b'))
  await turn()
  expect(stored()).toEqual(['b'])
})

test('when the database gives up the open transaction, nothing of the group is written', async () => {
  call('one', () => write('a'))
  call('two', () => {
    expect(() => work.nested(() => write('disk full'))).toThrow('disk full')
    // This body never starts: `nested` throws the kept error again, as 'b' would otherwise be
    // written outside any transaction.
    work.nested(() => write('b'))
  })
  call('three', () => write('c'))
  await turn()
  expect(told).toEqual(['one failed: disk full', 'two failed: disk full', 'three failed: disk full'])
  expect(stored()).toEqual([])
})

test('a body that would wait is refused', async () => {
  // An async body runs up to its first `await`, so 'a' is inserted and then undone once a promise
  // comes back.
  call('one', async () => write('a'))
  await turn()
  expect(told).toEqual(['one failed: A transaction never waits: its body may not be async'])
  expect(stored()).toEqual([])
})

test('a listener that fails or writes harms nobody else', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  work.transact(
    () => write('a'),
    () => call('too early', () => write('x')),
    () => {},
  )
  call('two', () => write('b'))
  work.settled(() => call('afterwards', () => write('c')))
  // The work before it opens a new commit, so this one is put off again until 'c' stands, hence
  // two turns.
  work.settled(() => told.push(`then ${stored().join()}`))
  await turn()
  await turn()
  expect(log).toHaveBeenCalledOnce()
  expect(told).toEqual(['two: undefined [b]', 'afterwards: undefined [c]', 'then a,b,c'])
  log.mockRestore()
})
