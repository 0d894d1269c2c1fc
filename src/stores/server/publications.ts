import { currentCaller, Failure, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { publish } from '../../platform/server.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { SEE_CARDS } from '../data/permissions.ts'
import { StoreItems } from '../data/storeItems.ts'
import { seenFields } from './money.ts'

const names = { name: 1, type: 1, unit: 1, store_id: 1, archived: 1 } as const

publish(StoreItems.PUB.ALL, id => {
  const fields = SEE_CARDS.some(userIsInRoleOrIsCompanyAdmin) ? seenFields() : { fields: names }
  // one that is asked for by its id is shown with the work that named it, also when it has gone
  return StoreItems.find(id ?? { archived: null }, fields)
})
publish(StoreItems.PUB.ADMIN_ALL, owner => StoreItems.find({ user_id: owner, archived: null }), 'as asked')

publish(ItemMoves.PUB.ALL, card => ItemMoves.find({ store_item_id: card, archived: null }))
publish(ItemMoves.PUB.FILTERED, asked => {
  const narrowed = asked.storeItemId || asked.activitiesIds?.length || (asked.dateFrom && asked.dateTo)
  // a farm has 100,000 moves
  if (!narrowed && asked.itemsPerPage < 1) throw new Failure(501, 'common.badArguments')
  return ItemMoves.findFiltered(asked, currentCaller().userId)
})
