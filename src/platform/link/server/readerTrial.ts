// What the server knows in the test of its reader. The reader's thread runs this file too, so both have the same.
import { threadId, workerData } from 'node:worker_threads'
import { as, collection, currentCaller, Failure, method, ownedWhere, record, text, whole } from '../../data.ts'
import { answer, answerApart, openToRead, series } from '../../server.ts'

export const Sacks = collection('Test.Sacks', record({ _id: text().optional(), user_id: text(), kilos: whole() }), {
  indexes: ['user_id'],
})
export const store = method('Test_Sacks_Store', {
  args: [whole()],
  may: 'signedIn',
  run: kilos => Sacks.insert({ user_id: currentCaller().userId!, kilos }),
})

const apart = { args: [], may: 'signedIn', on: 'reader' } as const
export const weigh = method('Test_Sacks_Weigh', { ...apart, gives: as<{ kilos: number; at: Date; thread: number }>() })
answer(weigh, () => {
  const kilos = Sacks.find(ownedWhere()).frozen()
  return { kilos: kilos.reduce((sum, sack) => sum + sack.kilos, 0), at: new Date(0), thread: threadId }
})
export const Scales = series('scales', { kilos: 1 })
export const readScales = method('Test_Scales_Read', { ...apart, gives: as<number | undefined>() })
answer(readScales, () => Scales.latest('barn')?.kilos ?? undefined)
export const refuse = method('Test_Sacks_Refuse', apart)
answer(refuse, () => {
  throw new Failure(409, 'common.alreadyExists', { sack: 1 })
})
export const write = method('Test_Sacks_Write', apart)
answer(write, () => {
  try {
    return Sacks.insert({ user_id: 'nobody', kilos: 1 })
  } catch (error) {
    return String(error)
  }
})
export const fall = method('Test_Sacks_Fall', apart)
answer(fall, () => void setImmediate(() => Promise.reject(new Error('The reader falls'))))

/** Here questions tell all threads that they have begun, and hear that they may end. */
export const begun = () => new BroadcastChannel('Test.Sacks')

export const goOn = method('Test_Sacks_GoOn', apart)
answer(goOn, () => {
  begun().postMessage('')
  for (;;);
})

export const hold = method('Test_Sacks_Hold', apart)
answer(hold, () => {
  const channel = begun()
  channel.postMessage('')
  return new Promise<void>(done => {
    channel.onmessage = () => {
      channel.close()
      done()
    }
  })
})

if (typeof workerData === 'string') {
  openToRead(workerData)
  answerApart()
}
