import { expect, test } from 'vitest'
import { fuelAsked, machinesAsked } from './machineBookRequests.ts'

const none = { customer: '-1', customAttributes: {}, machines: [] }

test.each([
  ['as the statement counts', { showTransports: true }, { showTransports: true }],
  ['works on land alone', { showTransports: false }, { showTransports: false, customer: '-1' }],
  [
    'those of one customer',
    { showTransports: false, customer: 'Novák', multipleDrivers: ['jana'] },
    { showTransports: false, customer: 'Novák', driverIds: ['jana'] },
  ],
])('the fuel book holds works %s', (_, filters, asked) => {
  expect(fuelAsked({ ...none, ...filters })).toEqual({ customAttributes: {}, ...asked })
})

test('the overview of machines has drivers under a name of its own', () => {
  const filters = { ...none, showTransports: true, multipleDrivers: ['jana'] }
  expect(machinesAsked(filters)).toEqual({ showTransports: true, driversIds: ['jana'] })
})
