import { publish } from '../../../platform/server.ts'
import { FuelStationActions } from '../../data/fuelStations.ts'

/** The latest ones: they are never deleted. */
const SHOWN = 100

publish(FuelStationActions.PUB.ALL, () => FuelStationActions.find({}, { sort: { created: -1 }, limit: SHOWN }))
