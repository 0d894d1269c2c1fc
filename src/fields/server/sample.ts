import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { samplePortal } from './registry/samplePortal.ts'
import { updateBeforeStart } from './registry/update.ts'

sample('fields', ['accounts', 'portal accounts', 'registers'], async () => {
  for (const person of ['farmer', 'neighbour'] as const)
    await asUser(samplePerson(person), () => updateBeforeStart(samplePortal(0)))
})
