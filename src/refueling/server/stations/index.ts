/*
 * Connects both asked systems to the sample stations and asks each once an hour, half an hour
 * apart; the bare imports register the publication and the delivery route.
 */
import { schedule, service } from '../../../platform/server.ts'
import './commands.ts'
import './myocto.ts'
import { sampleStations } from './sampleStations.ts'
import { askForAll, useStations } from './stations.ts'

// until connections to the real systems take their place
useStations('evotech', sampleStations('evotech'))
useStations('fuelomat', sampleStations('fuelomat'))
service('fuelStations', {
  title: 'refueling.stations.service',
  real: () => undefined,
  sample: true,
  lacks: 'refueling.stations.off',
})

schedule('12 * * * *', () => askForAll('evotech'))
schedule('42 * * * *', () => askForAll('fuelomat'))
