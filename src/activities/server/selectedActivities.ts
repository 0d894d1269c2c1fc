import { answer } from '../../platform/server.ts'
import { Activities } from '../data/activities.ts'
import { visible } from '../data/rights.ts'
import { isTakenOver } from '../data/saving.ts'
import { getClosed, getSaid, getTakenOver } from '../data/selectedActivities.ts'
import { chosenWorks } from './activitiesInPortions.ts'

answer(getClosed, ({ ids }) =>
  Activities.find(visible({ _id: { $in: [...ids] }, closed: { $ne: null } }), { fields: { _id: 1 } })
    .frozen()
    .map(work => work._id),
)
answer(getTakenOver, ({ ids, gone, works: others = [] }) => {
  const chosen = [...ids, ...others]
  const fields = { is_not_confirmed: 1, confirmed_by: 1, archived: 1 } as const
  const works = Activities.find(visible({ _id: { $in: chosen } }), { fields }).frozen()
  const there = new Set(works.flatMap(work => (work.archived ? [] : [work._id])))
  const confirmed = works.flatMap(work => (isTakenOver(work, ids) ? [work._id] : []))
  return gone ? [...confirmed, ...chosen.filter(id => !there.has(id))] : confirmed
})
answer(getSaid, ({ ids }) =>
  chosenWorks(ids, {
    activity_type: 1,
    activity_data: 1,
    application_type: 1,
    coworkers: 1,
    custom_attributes: 1,
    department_id: 1,
    done: 1,
    drift_reduction: 1,
    driver_id: 1,
    from_date: 1,
    fuel: 1,
    implements: 1,
    inputs: 1,
    is_not_confirmed: 1,
    land_areas: 1,
    machine_id: 1,
    not_included_in_fuel_report: 1,
    note: 1,
    refueling_id: 1,
    secondary_employment: 1,
    straw_decomposition: 1,
    to_date: 1,
    user_confirmed: 1,
    water: 1,
  }),
)
