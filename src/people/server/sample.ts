/*
 * Registers the sample departments, inserted in the name of the sample farmer, and imports its
 * sibling files so that they register their samples too.
 */
import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { Departments } from '../data/departments.ts'
import './sampleAttendance.ts'
import './sampleRoles.ts'
import './sampleTypes.ts'

sample('departments', ['accounts'], () =>
  asUser(samplePerson('farmer'), () => {
    for (const [code, name] of [
      ['100', 'Rostlinná výroba'],
      ['200', 'Živočišná výroba'],
      ['300', 'Dílna a doprava'],
    ] as const)
      Departments.insert({ code, name })
  }),
)
