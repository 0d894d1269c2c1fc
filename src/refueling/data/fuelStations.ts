/*
 * Stores a farm's fuel stations and the commands meant for their terminals, and gives the methods
 * that change both. A saved station is inserted or changed directly, while a command is only
 * written down as a document for the gateway to pick up. Lookups by id go through `owned`, so that
 * an id sent by the caller doesn't suffice to reach another farm's station.
 */
import {
  collection,
  currentCaller,
  type DocumentOf,
  Failure,
  method,
  owned,
  publication,
  t,
} from '../../platform/data.ts'
import { FuelStationActionsSchema, FuelStationsSchema } from './schemas/fuelStations.ts'

export { FuelStationActionsSchema, FuelStationsSchema }

export const FuelStations = collection('Orvana.Fuel.Stations', FuelStationsSchema, {
  indexes: ['company_id', 'user_id'],
  finders: { createNew: (): Partial<FuelStation> => ({}) },
})
export type FuelStation = DocumentOf<typeof FuelStations>

/** Commands wait here for the gateway that carries them out. */
export const FuelStationActions = collection('Orvana.Fuel.StationActions', FuelStationActionsSchema, {
  grows: true,
  indexes: ['company_id,created', 'user_id'],
  finders: {
    PUB: { ALL: publication('Orvana_FuelStationActions_All', { may: 'fuelStations.view' }) },
    createNew: (): Partial<FuelStationAction> => ({}),
  },
})
export type FuelStationAction = DocumentOf<typeof FuelStationActions>

const mayNotEdit = (): never => {
  throw new Failure('fuelStations.edit.unauthorized', t('you_need_to_login_or_register_to_add_fuelStations'))
}
const mayNotRemove = (): never => {
  throw new Failure(601, t('you_need_to_login_or_be_invited_to_post_new_stories'))
}

export const FuelStationsApi = {
  /** A stored key stays: it is given once, with a new station. */
  createOrUpdateFuelStation: method('Orvana_FuelStations_SubmitFuelStationAdmin', {
    args: [
      FuelStationsSchema.pick(
        '_id',
        'user_id',
        'company_id',
        'created',
        'last_update',
        'name',
        'api',
        'location',
        'description',
        'capacity',
      ),
    ],
    may: 'fuelStations.edit',
    refused: mayNotEdit,
    // The pick above admits more fields than are used: `user_id`, `company_id`, `created` and
    // `last_update` from the caller are not written. A change that leaves out `capacity` or
    // `location` stores 0 or {} over the old value.
    run({ _id, name, api, location = {}, description, capacity = 0 }) {
      const values = { name, location, description, capacity }
      // The dotted path sets the station's id alone. Setting `api` as a whole would drop the
      // stored key, which this form of the call doesn't carry over.
      if (_id) FuelStations.change(owned(_id), { $set: { ...values, 'api.station_id': api?.station_id } })
      // the browser has no use for the key
      else FuelStations.insert({ ...values, api: currentCaller().isSimulation ? { station_id: api?.station_id } : api })
    },
  }),

  removeFuelStation: method('Orvana_FuelStations_RemoveFuelStation', {
    args: [FuelStationsSchema.pick('user_id', '_id')],
    may: 'fuelStations.edit',
    refused: mayNotRemove,
    // Without an `_id` nothing is removed and nothing is thrown.
    run({ _id }) {
      if (_id) FuelStations.remove(owned(_id))
    },
  }),
}

const createAction = method('Orvana_FuelStationActions_CreateActionAdmin', {
  args: [FuelStationActionsSchema.pick('action', 'station_id', 'params')],
  may: 'fuelStations.edit',
  refused: mayNotEdit,
  run({ action, station_id, params }) {
    // a command to another farm's station would give its diesel away
    if (!FuelStations.findOne(owned(station_id ?? ''))) throw new Failure(404, 'common.notFound')
    FuelStationActions.insert({ action, station_id, params })
  },
})
/**
 * `sending('enableAuth')('s1')` calls `createAction` with action 'enableAuth', station 's1' and
 * empty params, so these shortcuts pass the same permission and ownership checks.
 */
const sending = (action: string) => (station_id: string) => createAction.call({ action, station_id, params: {} })

export const FuelStationActionsApi = {
  createAction,
  sendEnableAuth: sending('enableAuth'),
  sendDisableAuth: sending('disableAuth'),
  sendEnableAnonymous: sending('enableAnonymous'),
  sendDisableAnonymous: sending('disableAnonymous'),
}
