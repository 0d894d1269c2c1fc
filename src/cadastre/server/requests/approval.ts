/*
 * Lists the caller's cadastre requests, hands out what they brought, and lets a waiting one be
 * approved or cancelled. Both decisions pass through `decide`, which checks and writes in one
 * transaction.
 */
import { pageOptions } from '../../../core/data/listRequest.ts'
import { Users } from '../../../accounts/data/users.ts'
import { afterCommit, currentCaller, Failure, owned, ownedWhere } from '../../../platform/data.ts'
import { answer, publish, transact } from '../../../platform/server.ts'
import { Queue, QueueApi } from '../../data/queue.ts'
import { QueueState } from '../../data/tables/queueStates.ts'
import { DeliveredExtracts } from './delivery.ts'
import { workOnRequests } from './worker.ts'

/**
 * No ids means no restriction, while an empty list matches nothing.
 */
const these = (ids: readonly string[] | null | undefined) => (ids ? { _id: { $in: [...ids] } } : {})

publish(QueueApi.PUB.ALL, (page, ids) => Queue.find(these(ids), pageOptions(page)))
answer(QueueApi.getTotalCount, ({ ids }) => Queue.find(ownedWhere(these(ids))).count())
answer(QueueApi.getData, ({ _id }) => {
  // Ownership is tested on the request first; a foreign request and one without data give the same
  // 404.
  const data = Queue.findOne(owned(_id)) && DeliveredExtracts.findOne(_id)?.data
  if (!data) throw new Failure(404, 'common.notFound')
  return { data }
})

/** Only what waits for it can be decided, and only once. */
function decide(_id: string, end: (id: string) => void, price?: number): void {
  const { userId } = currentCaller()
  transact(() => {
    const request = Queue.findOne(owned(_id))
    if (!request) throw new Failure(404, 'common.notFound')
    if (request.state !== QueueState.WAITING_FOR_APPROVED) throw new Failure(409, 'cadastre.requests.notWaiting')
    // With an agreed price of 40, a request at 50 is refused; one without a price counts as 0.
    // Cancelling passes no price and skips this.
    if (price !== undefined && (request.data.cena ?? 0) > price) throw new Failure(409, 'cadastre.requests.dearer')
    Queue.update(_id, { $set: { approved_by: Users.findOne(userId)?.profile?.name, approved_by_id: userId } })
    end(_id)
  })
}
answer(QueueApi.approve, ({ _id, price }) => {
  decide(_id, id => Queue.approveItem(id), price)
  // Waits for the commit, so that the worker finds the request approved.
  afterCommit(workOnRequests)
})
answer(QueueApi.cancel, ({ _id }) => decide(_id, id => Queue.cancelItem(id)))
