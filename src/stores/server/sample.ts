/*
 * Builds the stock side of a sample farm in two steps that walk the same `farm` table. The first
 * inserts the stores, their cards and the opening moves. The second runs after the sample
 * activities, reads what those booked on the cards as use and harvest, and derives matching
 * purchases and sales from it. It finds stores and cards again by name, so a name must stay unique
 * among the stores, and among the cards of one store.
 */
import { round } from '../../core/data/numbers.ts'
import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { StoreItems } from '../data/storeItems.ts'
import type { CardWanted } from '../data/storeItemsApi.ts'
import { Stores } from '../data/stores.ts'
import { Suppliers } from '../data/suppliers.ts'

type Theme = keyof typeof Stores.STORE_THEMES

/**
 * `bought` decides the whole course of a card: with it the card is filled by `buy`, without it
 * emptied by `sell`. `price`, `opening` and `bought` steer the sample and are not written to the
 * card.
 */
interface Card extends CardWanted {
  name: string
  unit: string
  /** Kč for a unit, at which it is bought, or sold if it was grown. */
  price: number
  /** What was there when the records began. */
  opening: number
  /** Bought in these months, in whole packages; what isn't bought is harvested. */
  bought?: { months: readonly number[]; pack: number }
}

/**
 * One package is there at the start, and more may come each February.
 */
const fertilizer = (fertilizer_id: string, name: string, unit: string, price: number, pack: number): Card => ({
  type: 'fertilizer',
  fertilizer_id,
  name,
  unit,
  price,
  opening: pack,
  bought: { months: [2], pack },
})
/**
 * The suffix tells the seed from the harvested crop of the same name. Months count from 1 here, so
 * 8 is August.
 */
const seed = (crop_id: string, name: string, unit: string, price: number, month: number, pack: number): Card => ({
  type: 'crop',
  crop_id,
  name: `${name} – osivo`,
  unit,
  price,
  opening: 0,
  bought: { months: [month], pack },
})
const spray = (plants_protection_id: string, name: string, price: number): Card => ({
  type: 'plants_protection',
  plants_protection_id,
  name,
  unit: 'l',
  price,
  opening: 5,
  bought: { months: [3], pack: 20 },
})
/**
 * Without `bought`, so what comes in has to be booked as harvest by the activities.
 */
const harvest = (crop_id: string, name: string, price: number, opening: number): Card => ({
  type: 'crop',
  crop_id,
  name,
  unit: 't',
  price,
  opening,
})

/**
 * The place in these lists becomes the `order` of the stores and of the cards in them. Only a
 * store with bought cards needs a supplier.
 */
const farm: { name: string; theme: Theme; supplier?: string; cards: Card[] }[] = [
  {
    name: 'Sklad hnojiv',
    theme: 'BROWN',
    supplier: 'Agroslužby Polná',
    cards: [
      fertilizer('u3001', 'Ledek amonný s vápencem LAV 27', 't', 7_200, 6),
      fertilizer('u3005', 'Močovina 46', 't', 11_500, 6),
      fertilizer('u3110', 'NPK 15-15-15', 't', 13_800, 3),
      fertilizer('u3010', 'DAM 390', 'l', 9.5, 5_000),
    ],
  },
  {
    name: 'Sklad osiv',
    theme: 'GREEN',
    supplier: 'Osiva Vysočina',
    cards: [
      seed('105', 'Pšenice ozimá', 'kg', 14, 8, 500),
      seed('97', 'Ječmen ozimý', 'kg', 14.5, 8, 500),
      seed('96', 'Ječmen jarní', 'kg', 13.5, 2, 500),
      seed('417', 'Hrách', 'kg', 16, 2, 500),
      seed('260', 'Řepka ozimá', 'VJ', 4_900, 7, 1),
      seed('433', 'Kukuřice na siláž', 'VJ', 2_600, 3, 1),
    ],
  },
  {
    name: 'Sklad přípravků',
    theme: 'RED',
    supplier: 'Ochrana rostlin Polná',
    cards: [
      spray('u5001', 'Glyfosát 360 SL', 165),
      spray('u5003', 'MCPA 750 SL', 240),
      spray('u5015', 'Metazachlor 500 SC', 690),
      spray('u5027', 'Tebukonazol 250 EW', 620),
      spray('u5041', 'Lambda-cyhalothrin 50 CS', 880),
      spray('u5050', 'Chlormekvát 750 SL', 135),
    ],
  },
  {
    name: 'Nádrž na naftu',
    theme: 'YELLOW',
    supplier: 'Paliva Jihlava',
    cards: [
      {
        type: 'fuel',
        fuel: 'diesel',
        name: 'Nafta',
        unit: 'l',
        price: 29.4,
        opening: 1_500,
        bought: { months: [1, 3, 5, 7, 8, 9, 11], pack: 1_000 },
      },
    ],
  },
  {
    name: 'Sýpka',
    theme: 'TEAL',
    cards: [
      harvest('105', 'Pšenice ozimá', 4_950, 42),
      harvest('97', 'Ječmen ozimý', 4_300, 18),
      harvest('96', 'Ječmen jarní', 5_200, 25),
      harvest('417', 'Hrách', 6_100, 0),
      harvest('260', 'Řepka ozimá', 11_800, 0),
    ],
  },
]

const thisYear = new Date().getFullYear()
const seasons = [thisYear - 2, thisYear - 1, thisYear]
/**
 * Opening moves bear this date and `buy` counts use from it, so work booked earlier would be
 * missing from its sums.
 */
const begin = new Date(seasons[0]!, 0, 1, 8)

// before the work of the farm, which takes from these cards and brings its harvest to them
sample('stores', ['accounts', 'registers'], () =>
  asUser(samplePerson('farmer'), () => {
    farm.forEach(({ name, theme, cards }, order) => {
      const { color, dark } = Stores.STORE_THEMES[theme]
      const store_id = Stores.insert({ name, theme: { color, dark }, order })
      cards.forEach(({ opening, price, bought, ...card }, place) => {
        // Scheduled moves take their type from these defaults.
        const usually = bought
          ? { move_in_default_type: 'buy', move_out_default_type: 'use' }
          : { move_in_default_type: 'harvest', move_out_default_type: 'sell' }
        const values = { ...card, store_id, order: place, move_defaults: usually } as Parameters<
          typeof StoreItems.insert
        >[0]
        const store_item_id = StoreItems.insert(values)
        // A card that starts empty, such as seed, gets no opening move.
        if (!opening) return
        // Grown goods have no purchase price, so their opening move goes without one.
        const unit_price = bought && price
        // This move has no `type`, so `booked` never counts it; `buy` and `sell` start from the
        // card's `opening` instead.
        ItemMoves.insert({
          store_item_id,
          direction: 1,
          amount: opening,
          unit_price,
          date: begin,
          note: 'Počáteční stav',
        })
      })
    })
  }),
)

/** What was booked on a card under a type, since one day and before another. */
function booked(store_item_id: string, type: string, since: Date, before: Date): number {
  // The first day is included and the last is not, so spans that follow each other count no move
  // twice.
  const moves = ItemMoves.find({ store_item_id, type, archived: null, date: { $gte: since, $lt: before } }).frozen()
  return moves.reduce((sum, { amount }) => sum + amount, 0)
}

/** It gets dearer. */
const priceIn = (year: number, price: number) => round(price * (0.94 + 0.05 * (year - seasons[0]!)), 2)
/**
 * Year, the last four characters of the card's id, and the month without a leading zero. It
 * differs between the moves of one card because none has two deliveries or two sales in a month.
 */
const invoice = (date: Date, card: string) => `F${date.getFullYear()}${card.slice(-4)}${date.getMonth() + 1}`

/** Each delivery lasts until the next one, and a little longer. */
function buy(store_item_id: string, { opening, bought, price }: Card, supplier_id: string, now: Date): void {
  // The days must ascend, because each delivery is measured up to the one after it. That holds
  // while the months of a card are listed in order.
  const days = seasons.flatMap(year => bought!.months.map(month => new Date(year, month - 1, 12, 9)))
  const past = days.filter(day => day < now)
  // Use before the first delivery comes off the opening stock. This may fall below zero, and the
  // first delivery then makes up for it.
  let left = opening - booked(store_item_id, 'use', begin, past[0] ?? now)
  past.forEach((date, i) => {
    const used = booked(store_item_id, 'use', date, past[i + 1] ?? now)
    // Need plus 5 percent, less what is left, in whole packages. With 1,200 l used, 300 l left and
    // packages of 1,000 l, 960 l are lacking, so one package comes and 100 l remain. Enough stock
    // gives 0.
    const amount = Math.ceil(Math.max(0, used * 1.05 - left) / bought!.pack) * bought!.pack
    // Counted before the return below, since stock shrinks in a span without a delivery too.
    left += amount - used
    if (!amount) return
    // The three seasons cost 0.94, 0.99 and 1.04 of the listed price: diesel listed at 29.4 is
    // bought at 27.64, 29.11 and 30.58.
    const unit_price = priceIn(date.getFullYear(), price)
    const receipt_id = invoice(date, store_item_id)
    ItemMoves.insert({ store_item_id, direction: 1, type: 'buy', amount, date, unit_price, supplier_id, receipt_id })
  })
}

/** Most of the harvest goes in autumn, nearly all the rest before the next one. */
function sell(store_item_id: string, { opening, price }: Card, now: Date): void {
  let left = opening
  for (const year of seasons) {
    const harvested = booked(store_item_id, 'harvest', new Date(year, 0, 1), new Date(year + 1, 0, 1))
    // March sells from what last year left, October from this year's harvest. With 42 t at the
    // start and 100 t harvested, 37.8 t and 60 t are sold and 44.2 t go into the next year.
    const sales: [Date, number][] = [
      [new Date(year, 2, 18, 10), round(left * 0.9, 1)],
      [new Date(year, 9, 21, 10), round(harvested * 0.6, 1)],
    ]
    // Added only after the sales are worked out, or the March sale would take grain that is still
    // to be harvested.
    left += harvested
    for (const [date, amount] of sales) {
      // A sale still to come is not booked and takes nothing from `left`.
      if (!amount || date > now) continue
      left -= amount
      const given = { unit_price: priceIn(year, price), receipt_id: invoice(date, store_item_id) }
      ItemMoves.insert({ store_item_id, direction: -1, type: 'sell', amount, date, ...given })
    }
  }
}

// after it: what was used has been bought, and what was harvested is sold
sample('trade', ['stores', 'activities'], () => {
  const farmer = samplePerson('farmer')
  return asUser(farmer, () => {
    const now = new Date()
    for (const { name, cards, supplier } of farm) {
      const store_id = Stores.findOne({ name, user_id: farmer })?._id
      // One supplier serves all deliveries to a store. Only `buy` reads the id, and the store
      // without a supplier has no bought cards.
      const supplier_id = supplier ? Suppliers.insert({ name: supplier }) : ''
      for (const card of cards) {
        const found = StoreItems.findOne({ store_id, name: card.name, user_id: farmer })
        if (found && card.bought) buy(found._id, card, supplier_id, now)
        else if (found) sell(found._id, card, now)
      }
    }
  })
})
