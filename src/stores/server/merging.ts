import { Failure, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer, inPortions, Places, transact, turn } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { StoreScheduledMoveRules } from '../data/storeScheduledMoveRules.ts'
import { liveCard } from './cards.ts'
import { renameCard, worksNaming } from './bookedWork/renameCard.ts'
import { changeMoves } from './ledger.ts'

function mustBeAlike(sourceId: string, destinationId: string): void {
  const [source, destination] = [liveCard(sourceId), liveCard(destinationId)]
  if (sourceId === destinationId) throw new Failure(422, 'stores.refusals.sameCard')
  if (source.store_id !== destination.store_id) throw new Failure(422, 'stores.refusals.otherStore')
  if (source.unit !== destination.unit) throw new Failure(422, 'stores.refusals.otherUnit')
}

/** So many works, or moves, go over in one transaction. Ten years of feeding are 7000 on each card. */
const PORTION = 500

/** Takes moves to the other card, and has these works name that too. Gives how many moves it were. */
function takeOver(from: string, to: string, works: readonly string[], moves: Selector, most = 0): number {
  const change = (counted_on: unknown, over: Partial<ItemMove>) =>
    changeMoves({ store_item_id: from, ...moves, counted_on }, { store_item_id: to, ...over }, most)
  renameCard(works, from, to)
  return change({ $ne: null }, {}) + change(null, { counted_on: from })
}

/** The first of these works, until they have as many moves as go over at once: some have a hundred inputs. */
function withFewMoves(portion: Iterable<string>): string[] {
  const works: string[] = []
  let moves = 0
  for (const activity_id of portion) {
    works.push(activity_id)
    moves += ItemMoves.find({ activity_id }).count()
    if (moves >= PORTION) break
  }
  return works
}

/** All that hangs on the source goes over first: what still did would be archived with it. */
function merge(sourceId: string, destinationId: string): void {
  takeOver(sourceId, destinationId, [], {})
  const rules = ownedWhere({ store_item_id: sourceId })
  StoreScheduledMoveRules.update(rules, { $set: { store_item_id: destinationId } }, { multi: true })
  StoreItems.change(sourceId, { $set: { archived: new Date(), merged_into: destinationId } })
}

/** A farm merges one card after the other: of two that go into each other at once, neither would ever be through. */
const places = new Places(Infinity)

async function mergeInSteps(from: string, to: string): Promise<void> {
  const step = <R>(work: () => R): R =>
    transact(() => {
      mustBeAlike(from, to)
      return work()
    })
  mustBeAlike(from, to)
  for await (const portion of inPortions(await worksNaming(from), { items: PORTION })) {
    const works = withFewMoves(portion)
    step(() => takeOver(from, to, works, { activity_id: { $in: works } }))
  }
  while (step(() => takeOver(from, to, [], {}, PORTION)) >= PORTION) await turn()
  step(() => merge(from, to))
}

answer(StoreItemsApi.mergeStoreItems, ({ sourceItem, destinationItem }) =>
  places.take(() => mergeInSteps(sourceItem, destinationItem)),
)
