import { Users } from '../../accounts/data/users.ts'
import { sample, samplePerson } from '../../platform/server.ts'

/** The farmer of the sample farm has switched on the names of her fields. */
sample('field names', ['accounts'], () => {
  Users.update(samplePerson('farmer'), { $set: { 'profile.layers.fieldNameLabels': true } })
})
