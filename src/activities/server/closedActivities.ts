/*
 * Answers which of the works that a caller names are closed by now.
 */
import { answer } from '../../platform/server.ts'
import { Activities } from '../data/activities.ts'
import { visible } from '../data/rights.ts'
import { getClosed } from '../data/closedActivities.ts'
// the server runs its methods
import '../data/listSettings.ts'

// A work that lacks the field is left out as well, since $ne null matches neither null nor a
// missing value.
answer(getClosed, ({ ids }) =>
  Activities.find(visible({ _id: { $in: [...ids] }, closed: { $ne: null } }), { fields: { _id: 1 } })
    .frozen()
    .map(work => work._id),
)
