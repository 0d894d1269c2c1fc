import { answer } from '../../platform/server.ts'
import { Activities } from '../data/activities.ts'
import { visible } from '../data/rights.ts'
import { isTakenOver } from '../data/saving.ts'
import { getClosed, getTakenOver } from '../data/selectedActivities.ts'

answer(getClosed, ({ ids }) =>
  Activities.find(visible({ _id: { $in: [...ids] }, closed: { $ne: null } }), { fields: { _id: 1 } })
    .frozen()
    .map(work => work._id),
)
answer(getTakenOver, ({ ids }) =>
  Activities.find(visible({ _id: { $in: [...ids] } }), { fields: { is_not_confirmed: 1, confirmed_by: 1 } })
    .frozen()
    .flatMap(work => (isTakenOver(work, ids) ? [work._id] : [])),
)
