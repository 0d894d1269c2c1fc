import { setPriority } from 'node:os'
import { workerData } from 'node:worker_threads'
import { answerApart, openToRead } from '../../platform/server.ts'
import { loadAreas } from './areas.ts'

// where processors are few, others go first; elsewhere than here this would hold for the whole server
if (process.platform === 'linux') setPriority(5)

openToRead(workerData as string)
await loadAreas()
answerApart()
