// Runs in a thread of its own: carrying the log over into the file takes up to 100 ms, for which nobody shall wait.
import { DatabaseSync } from 'node:sqlite'
import { workerData } from 'node:worker_threads'

const database = new DatabaseSync(workerData as string, { timeout: 5000 })
setInterval(() => database.exec('PRAGMA wal_checkpoint(PASSIVE)'), 10_000)
