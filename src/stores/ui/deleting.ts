import { number, wholeNumber } from '../../core/data/formatting.ts'
import { act, connected, failureText } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { askToDelete, feedback } from '../../widgets/offers.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import type { StoreItem } from '../data/storeItems.ts'
import { type Contents, StoreItemsApi } from '../data/storeItemsApi.ts'
import type { Store } from '../data/stores.ts'
import type { DecoratedMove } from '../store/shownCard.ts'
import { isStillToCome, stockToday } from './stockToday.ts'

/** So many cards are named with what is left on them. */
const NAMED = 5

/** What goes beside cards and moves, and that past years keep their money. */
function others({ moves, rules, left }: Contents): string {
  const amounts = left.map(({ name, amount, unit = '' }) => `${name} ${number(amount)}\u00a0${unit}`)
  const named = amounts.slice(0, NAMED).join(', ') + (amounts.length > NAMED ? '…' : '')
  return [
    rules > 0 && t('stores.deleting.rules', { rules }),
    named && t('stores.deleting.left', { named }),
    moves > 0 && t('stores.deleting.economics'),
  ]
    .filter(Boolean)
    .join(' ')
}

/** Without the figures nobody is asked: they are what the answer depends on, and by the time of a signal he may be elsewhere. */
async function found<T>(ask: () => Promise<T>): Promise<T | undefined> {
  if (!connected()) return void feedback('widgets.list.noSignal', 5000)
  try {
    return await ask()
  } catch (failure) {
    feedback(failureText(failure), 8000)
    return undefined
  }
}

export async function askToDeleteStore(store: Store): Promise<void> {
  const contents = await found(() => StoreItemsApi.getContents.call({ store_id: store._id }))
  if (!contents) return
  askToDelete({
    title: t('packages.ui-stores.confirmations.store.title', { name: store.name }),
    message: contents.cards
      ? `${t('packages.ui-stores.confirmations.store.message', { ...contents })} ${others(contents)}`
      : t('stores.deleting.empty'),
    button: t('stores.menu.removeStore'),
    remove: () => act('storesStore/deleteStore', { store }),
    done: 'packages.ui-stores.toasts.store.delete',
  })
}

export async function askToDeleteCard(storeItem: StoreItem): Promise<void> {
  const contents = await found(() => StoreItemsApi.getContents.call({ _id: storeItem._id }))
  if (!contents) return
  askToDelete({
    title: t('packages.ui-stores.confirmations.storeItem.title', { name: storeItem.name }),
    message: `${t('packages.ui-stores.confirmations.storeItem.message', { ...contents })} ${others(contents)}`,
    button: t('stores.menu.removeCard'),
    remove: () => act('storesStore/deleteStoreItem', { storeItem }),
    done: 'packages.ui-stores.toasts.storeItem.delete',
  })
}

/** What a move's deletion changes: its card, the other half of a transfer, and what it has cost or brought. */
export async function whatMoveTakes({
  _id,
  store_item_id,
  activity_id,
  date,
  change,
  price,
  unit = '',
}: DecoratedMove) {
  const answer = await found(() =>
    Promise.all([
      ItemMovesApi.getOtherHalf.call({ _id }),
      stockToday(store_item_id),
      ItemMovesApi.getKeptOut.call({ _id }),
    ]),
  )
  if (!answer) return undefined
  const [half, now, keptOut] = answer
  const left = now + keptOut - (isStillToCome(date) ? 0 : change)
  const amount = (of: number) => `${number(of)}\u00a0${unit}`
  return [
    t('packages.ui-stores.confirmations.itemMove.message', { left: amount(left), now: amount(now) }),
    keptOut && t('stores.deleting.count'),
    half && t('stores.deleting.half', half),
    activity_id && t('stores.deleting.work'),
    price && t('stores.deleting.money', { price: wholeNumber(Math.abs(price)) }),
  ]
    .filter(Boolean)
    .join(' ')
}
