// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import type { NitrogenSubscription } from '../data/imagery.ts'
import { VultusNitrogenSubscriptions as theVultusNitrogenSubscriptions } from './subscriptions.ts'

function lastOfEach(
  orders: readonly NitrogenSubscription[],
  key: (order: NitrogenSubscription) => string,
): NitrogenSubscription[] {
  return [...new Map(orders.map(order => [key(order), order])).values()]
}

export const VultusNitrogenSubscriptions = Object.assign(theVultusNitrogenSubscriptions, {
  setEndOfSubscription(fieldId: string): void {
    const newest = theVultusNitrogenSubscriptions.findByFieldId(fieldId)
    if (newest) theVultusNitrogenSubscriptions.setEndOfSubscriptionById(newest._id)
  },
  /** One for each span, the latest order of it. */
  findAllByFieldId(fieldId: string): NitrogenSubscription[] {
    const span = ({ v }: NitrogenSubscription) => v.data.timeSpan
    return lastOfEach(
      theVultusNitrogenSubscriptions.ofField(fieldId),
      order => `${+span(order).startAt} ${+span(order).endAt}`,
    ).sort((one, other) => +span(one).startAt - +span(other).startAt || +span(one).endAt - +span(other).endAt)
  },
  /** One for each beginning, so that the latest amount of a season counts. */
  findAllNewByFieldId(fieldId: string): NitrogenSubscription[] {
    return lastOfEach(theVultusNitrogenSubscriptions.ofField(fieldId), order => String(+order.v.data.timeSpan.startAt))
  },
  /** Keeps the orders, but away from the field. */
  softRemoveByFieldId(fieldId: string): number {
    const gone = `${fieldId}_${new Date().toISOString()}`
    return theVultusNitrogenSubscriptions.update({ field_id: fieldId }, { $set: { field_id: gone } }, { multi: true })
  },
})
