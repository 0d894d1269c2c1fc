/*
 * Builds the text of two spreadsheet exports: what a store's cards hold, and the moves of one
 * card. Each has a block of labelled lines, an empty line, a row of column headings and then the
 * records. `exportLine` ends every line itself, so the parts are joined with nothing between them.
 * Cells belong to their headings by position alone, so a column has to be added or moved in both
 * rows at once.
 */
import { __localizedNumber, formatDate } from '../../core/data/formatting.ts'
import { t } from '../../platform/data.ts'
import { exportLine as line } from './exportLines.ts'

/** With as many decimals as were booked: of a tonne the third one is a kilogram. */
const exact = (value: number | null | undefined): string =>
  __localizedNumber(value, { minimumFractionDigits: 2, maximumFractionDigits: 6 })

interface Named {
  name: string
  note?: string | undefined
}
/**
 * `typeText` is the finished label, not the key of a type. A card without `stats` still gets its
 * row, with the amount left empty.
 */
type Item = Named & { typeText: string; product?: string; unit?: string | undefined; stats?: { amount: number } }

/** What a store holds at the end of a day: one line for each card. */
export function storeDetailExport(store: Named, items: readonly Item[], day: Date): string {
  // The day goes into the heading of this column and nowhere else. No amount is worked out for it
  // here, so `stats` must already hold what was there on that day.
  const amount = t('packages.ui-stores.components.StoreItemsTable.headers.amount')
  return [
    line(t('packages.ui-stores.components.StoreDetailToolbar.export.title')),
    line(t('packages.ui-stores.components.StoreDetailToolbar.export.store'), store.name),
    line(t('packages.ui-stores.components.StoreDetailToolbar.export.note'), store.note),
    '\n',
    line(
      t('packages.ui-stores.components.StoreDetailToolbar.export.name'),
      t('packages.ui-stores.components.StoreDetailToolbar.export.type'),
      t('packages.ui-stores.components.StoreDetailToolbar.export.product'),
      `${amount} (${t('stores.onDay', { date: formatDate(day) })})`,
      t('packages.ui-stores.components.StoreDetailToolbar.export.note'),
      t('stores.card.unit'),
    ),
    ...items.map(({ name, typeText, product, stats, note, unit }) =>
      line(name, typeText, product, exact(stats?.amount), note, unit),
    ),
  ].join('')
}

/**
 * `change` carries its sign: 10 is written as `10,00` and an issue of an eighth of a tonne as
 * `-0,125`. The price and the unit price are written as they are given; neither is derived from
 * the other, and one that is left out gives an empty cell.
 */
interface Move {
  date: Date
  typeText: string
  change: number
  price?: number
  unit_price?: number | undefined
  /** The note, with what else is to be said of the move. */
  told?: string | undefined
  receipt_id?: string | undefined
}

/** A stock card: one line for each of its moves, in the order given. */
export function storeItemDetailExport(
  store: Named | null,
  item: Named & { unit?: string | undefined },
  moves: readonly Move[],
): string {
  // The unit also goes into three headings through templates, where `undefined` would be printed
  // as a word.
  const unit = item.unit ?? ''
  return [
    line(t('packages.ui-stores.components.StoreItemDetailToolbar.export.title')),
    line(t('packages.ui-stores.components.StoreItemDetailToolbar.export.store'), store?.name),
    line(t('packages.ui-stores.components.StoreItemDetailToolbar.export.storeItem'), item.name),
    line(t('packages.ui-stores.components.StoreItemDetailToolbar.export.unit'), unit),
    line(t('packages.ui-stores.components.StoreItemDetailToolbar.export.note'), item.note),
    '\n',
    line(
      t('packages.ui-stores.components.StoreItemDetailToolbar.export.date'),
      t('packages.ui-stores.components.StoreItemDetailToolbar.export.source'),
      `${t('packages.ui-stores.components.StoreItemDetailToolbar.export.change')} (${unit})`,
      `${t('packages.ui-stores.components.StoreItemDetailToolbar.export.price')} (Kč)`,
      `${t('packages.ui-stores.components.StoreItemDetailToolbar.export.unitPrice')} (Kč/${unit})`,
      t('packages.ui-stores.components.StoreItemDetailToolbar.export.note'),
      t('packages.ui-stores.components.StoreItemDetailToolbar.export.receipt'),
    ),
    ...moves.map(({ date, typeText, change, price, unit_price, told, receipt_id }) =>
      line(formatDate(date), typeText, exact(change), exact(price), exact(unit_price), told, receipt_id),
    ),
  ].join('')
}
