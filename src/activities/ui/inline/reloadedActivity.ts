import { answered } from '../../../platform/browser.ts'
import { type Activity, ActivitiesApi } from '../../data/activities.ts'

/** The record as the server holds it after a change. Without a signal for it the change counts all the same. */
export async function reloaded(change: Promise<unknown>, _id: string): Promise<Activity | undefined> {
  await change
  return (await answered(ActivitiesApi.getActivity.call({ _id })))?.answer
}
