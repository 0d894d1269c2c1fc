/*
 * Answers whether an activity of the caller's that isn't archived has the given id among its
 * inputs.
 */
import { Activities } from '../../activities/data/activityRecords.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { OwnFertilizersApi } from '../data/ownFertilizers.ts'

answer(
  OwnFertilizersApi.isSpread,
  ({ _id }) => !!Activities.findOne(ownedWhere({ 'inputs.input_id': _id, archived: null })),
)
