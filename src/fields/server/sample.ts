import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { FieldsApi } from '../data/fields.ts'

sample('fields', ['accounts'], () => {
  const since = new Date(2024, 9, 1)
  const fields = [
    ['Za humny', 12.4],
    ['U rybníka', 7.85],
    ['Nad školou', 3.2],
    ['Dlouhé lány', 24.16],
    ['K lesu', 5.03],
  ] as const
  asUser(samplePerson('farmer'), () => {
    for (const [name, size] of fields) FieldsApi.createField.here({ name, size, valid_from: since })
  })
  asUser(samplePerson('neighbour'), () =>
    FieldsApi.createField.here({ name: 'Benešovo', size: 9.1, valid_from: since }),
  )
})
