import { Activities, type Activity } from '../../../activities/data/activityRecords.ts'
import { bookWork, withdrawWork } from './booking.ts'

// Work and stock are one: whichever way an activity is saved, its moves are written in the same transaction.

function book(work: Activity, before?: Activity): void {
  const links = bookWork(work, before)
  if (!Object.keys(links).length) return
  Activities.direct.update(work._id, { $set: links })
  Object.assign(work, Activities.findOne(work._id)) // whoever saved it goes on with this document
}

Activities.after.insert.push(activity => book(activity))
Activities.after.update.push((activity, before) => book(activity, before))
Activities.after.remove.push(activity => withdrawWork(activity))
