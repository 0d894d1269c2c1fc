/*
 * Fills the sample data called fields by running the portal's update for two sample people in
 * turn, against a sample portal.
 */
import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { samplePortal } from './portal/samplePortal.ts'
import { updateBeforeStart } from './portal/update.ts'

sample('fields', ['accounts', 'portal accounts', 'registers'], async () => {
  for (const person of ['farmer', 'neighbour'] as const)
    await asUser(samplePerson(person), () => updateBeforeStart(samplePortal(0)))
})
