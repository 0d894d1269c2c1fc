/*
 * Describes the life of a farm's stores as random steps, run through the same API calls that the
 * screens use. begin builds two stores with stocked cards. Each step then picks a card or a move
 * by a random number, acts on it and returns a line telling what it did, or undefined where there
 * was nothing to act on. With keeps a step declares which figures it leaves as they were; stocks
 * supplies this area's own figure, added up by product instead of by card. The laws compare the
 * moves, the cards, the pages and the export with each other, whatever steps came before.
 */
import * as fc from 'fast-check'
import { endOfDay } from '../../core/data/dates.ts'
import { t } from '../../platform/data.ts'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { exportLine } from '../data/exportLines.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import { productField, type StoreItem, StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { StoresApi } from '../data/stores.ts'
import { StoreScheduledMoveRules, StoreScheduledMoveRulesApi } from '../data/storeScheduledMoveRules.ts'
import { storesExport } from '../data/storesExport.ts'
import { bookScheduledMoves } from './scheduledMoves.ts'

/**
 * Sorted down to _id, so that cards of the same name and time still come in one fixed order. A
 * step picks by number, and the same number has to mean the same card when a run is repeated.
 */
const cards = () => StoreItems.find({ archived: null }, { sort: { name: 1, created: 1, _id: 1 } }).fetch()
const inStock = () => ItemMoves.find({ archived: null }, { sort: { date: 1, created: 1, _id: 1 } }).fetch()

const theme = { color: '#FFFFFF', dark: false }
/** Days before today; the farm has a year behind it. */
const daysAgo = fc.integer({ min: 0, max: 420 })
/**
 * A number from 0 to 50 instead of a card, because which cards there are is known only when the
 * step is taken. life.pick turns it into one of the list it is given.
 */
const chosen = fc.nat(50)
const price = fc.constantFrom(20, 28, 33.5, 45)
/**
 * 36,000,000 ms are ten hours, added to the moment that life.day gives for that day.
 */
const inTheMorning = (life: Life, daysAgo: number) => new Date(life.day(-daysAgo).getTime() + 36_000_000)

const buy = (life: Life, store_item_id: string, amount: number, unit_price: number, date: Date) =>
  life.call(ItemMovesApi.submitItemMove, { store_item_id, direction: 1, type: 'buy', amount, unit_price, date })

/** As its form sends it: what was changed, and what that was before. */
function correct(life: Life, move: ItemMove, change: Partial<Pick<ItemMove, 'amount' | 'date'>>) {
  // Takes only the keys that are in the change: for { amount: 80 } on a move of 40 this is {
  // amount: 40 }. The cast to 'amount' is for the compiler alone, a date is copied in the same
  // way.
  const before = Object.fromEntries(Object.keys(change).map(key => [key, move[key as 'amount']]))
  // With both_halves the server corrects the other half of a transfer too. As before is sent
  // along, it first compares that half's amount with the old one.
  return life.call(ItemMovesApi.submitItemMove, { _id: move._id, ...change, before, both_halves: true })
}

/** Its halves stand in two stores, or one where the card is told by its name. */
const transfer = (life: Life, card: StoreItem, store: string, amount: number, to?: string) =>
  life.call(StoreItemsApi.transferStoreItem, {
    source_store_item_id: card._id,
    destination_store_id: store,
    ...(to && { destination_store_item_id: to }),
    amount,
  })
/**
 * The first store that is not the card's own, or undefined where the farm has just one. Callers
 * have to check for that.
 */
const otherStore = async (life: Life, card: StoreItem) =>
  (await life.call(StoresApi.getStores, {})).find(({ _id }) => _id !== card.store_id)

/** The same goods may lie on several cards. */
function productOf(card: StoreItem): string {
  const { type } = card
  // Goods with a product field are told apart by its value, so cards with different names can
  // count as one product. Where the type has no such field, or the card leaves it empty, the name
  // decides.
  const known = type && type in productField ? card[productField[type as keyof typeof productField]] : undefined
  return `${type} ${known ?? card.name}`
}
const named = ({ amount, type, store_item_id }: ItemMove) =>
  `${amount} of ${StoreItems.findOne(store_item_id)?.name}, ${type ?? 'opening stock'}`

export const life: LifeOfArea = {
  async begin(life) {
    const store_id = await life.call(StoresApi.submitStore, { name: 'Sklad', theme })
    await life.call(StoresApi.submitStore, { name: 'Stodola', theme })
    // Močovina and Močovina 2 share one fertilizer_id, unit and store, so there are two cards to
    // merge from the first step on.
    const goods: Partial<StoreItem>[] = [
      { name: 'Nafta', type: 'fuel', fuel: 'diesel', unit: 'l' },
      { name: 'Močovina', type: 'fertilizer', fertilizer_id: 'u3005', unit: 't' },
      { name: 'Nikosulfuron', type: 'plants_protection', plants_protection_id: 'u5021', unit: 'l' },
      { name: 'Močovina 2', type: 'fertilizer', fertilizer_id: 'u3005', unit: 't' },
      { name: 'Pšenice ozimá', type: 'crop', crop_id: '105', unit: 't' },
    ]
    for (const card of goods) {
      const store_item_id = await life.call(StoreItemsApi.submitStoreItem, { store_id, ...card } as StoreItem)
      // 500 days back is earlier than the 420 that daysAgo reaches, so this purchase is older than
      // those the buy step makes.
      await buy(life, store_item_id, 1000, 30, life.day(-500))
    }
    // what came before its stock was counted is on no card, but in the years that it belongs to
    const diesel = { store_id, name: 'Nafta 2', type: 'fuel', fuel: 'diesel', unit: 'l' } as const
    // Counted 200 days ago, while the purchase below is dated 300 days ago. That gives each run a
    // move from before the count, next to the opening stock of 200.
    const counted = { opening_amount: 200, opening_price: 25, opening_date: life.day(-200) }
    const tank = await life.call(StoreItemsApi.submitStoreItem, { ...diesel, ...counted })
    await buy(life, tank, 100, 30, life.day(-300))
  },

  steps: {
    buy: step({
      given: fc.record({ chosen, price, amount: fc.integer({ min: 1, max: 40 }), daysAgo }),
      weight: 2,
      async take(life, { chosen, price, amount, daysAgo }) {
        const card = life.pick(cards(), chosen)
        if (!card) return undefined
        // Litres come in larger lots: a drawn 3 becomes 150 l, but stays 3 t on a card in tonnes.
        const all = card.unit === 'l' ? amount * 50 : amount
        await buy(life, card._id, all, price, inTheMorning(life, daysAgo))
        return `${all} ${card.unit} of ${card.name} for ${price} Kč, ${daysAgo} days ago`
      },
    }),
    sell: step({
      given: fc.record({ chosen, unit_price: price, amount: fc.integer({ min: 1, max: 40 }) }),
      keeps: 'past',
      async take(life, { chosen, unit_price, amount }) {
        const card = life.pick(cards(), chosen)
        if (!card) return undefined
        const sold = { store_item_id: card._id, direction: -1, type: 'sell', amount, unit_price } as const
        // Dated now, so that no earlier day's stock changes. The step does not compare the amount
        // with what the card holds.
        await life.call(ItemMovesApi.submitItemMove, { ...sold, date: new Date() })
        return `${amount} ${card.unit} of ${card.name} for ${unit_price} Kč`
      },
    }),
    'open a card with what was counted': step({
      given: fc.record({ chosen, amount: fc.integer({ min: 0, max: 40 }), daysAgo }),
      keeps: [
        'crops: costs',
        'reports: what each field was given',
        'reports: nitrogen a hectare',
        'reports: diesel',
        'people: hours and pay',
      ],
      async take(life, { chosen, amount, daysAgo }) {
        const card = life.pick(cards(), chosen)
        // begin makes six cards. This step adds one only while there are at most eight, so by
        // itself it takes the list no further than nine, and long runs stay quick.
        if (!card || cards().length > 8) return undefined
        const { store_id, type, fuel, fertilizer_id, plants_protection_id, crop_id, unit } = card
        const product = { type, fuel, fertilizer_id, plants_protection_id, crop_id, unit }
        const counted = { opening_amount: amount, opening_price: 25, opening_date: life.day(-daysAgo) }
        // The new card lies in the same store with the same product ids and unit, which makes it a
        // candidate for merging. The ending ' 2' is what the step that deletes cards looks for.
        await life.call(StoreItemsApi.submitStoreItem, { store_id, name: `${card.name} 2`, ...product, ...counted })
        return `${amount} ${unit} of ${card.name} 2, ${daysAgo} days ago`
      },
    }),
    'save a card as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const card = life.pick(cards(), chosen)
        if (!card) return undefined
        const form = (await life.call(StoreItemsApi.getStoreItem, { _id: card._id }))!
        // Sends back the whole answer of getStoreItem, as a form does that is opened and saved
        // untouched. A field that changes on its way through reading and saving would show up in
        // the figures.
        await life.call(StoreItemsApi.submitStoreItem, form)
        return card.name
      },
    }),
    'save a move as it is': step({
      given: chosen,
      weight: 2,
      keeps: 'everything',
      async take(life, chosen) {
        const move = life.pick(inStock(), chosen)
        if (!move) return undefined
        const { _id, store_item_id, direction, type, amount, unit_price, date } = move
        // Only the fields of the form are sent, with neither before nor both_halves. The other
        // half of a transfer is therefore left alone here.
        const sent = { _id, store_item_id, direction, type, amount, unit_price, date }
        await life.call(ItemMovesApi.submitItemMove, sent)
        return named(move)
      },
    }),
    'correct a move': step({
      given: fc.record({ chosen, times: fc.constantFrom(0.5, 1, 2), later: fc.constantFrom(0, 0, -40, 10) }),
      async take(life, { chosen, times, later }) {
        const move = life.pick(inStock(), chosen)
        if (!move) return undefined
        const date = new Date(move.date.getTime() + later * 86_400_000)
        // A factor of 1 or a shift of 0 leaves its key out altogether, so that the server sees a
        // change of the date alone, of the amount alone, or none. Zero is listed twice among the
        // shifts, so about half of the corrections keep their date.
        await correct(life, move, { ...(times !== 1 && { amount: move.amount * times }), ...(later && { date }) })
        return `${named(move)}, times ${times}, ${later} days later`
      },
    }),
    'correct a move and put it right again': step({
      given: fc.record({ chosen, times: fc.constantFrom(0.5, 2), later: fc.constantFrom(0, -40, 10) }),
      keeps: 'everything',
      async take(life, { chosen, times, later }) {
        const move = life.pick(
          // litres that were read off the tank take the place of those for a hectare
          inStock().filter(({ activity_part }) => activity_part !== 'fuel'),
          chosen,
        )
        if (!move) return undefined
        const { amount, date } = move
        await correct(life, move, { amount: amount * times, date: new Date(date.getTime() + later * 86_400_000) })
        // The move is read again because before must hold what the first correction left. If 40
        // was halved, this call says that 20 becomes 40; the move read at the start would still
        // say 40.
        await correct(life, ItemMoves.findOne(move._id)!, { amount, date })
        return `${named(move)}, times ${times}, ${later} days later`
      },
    }),
    'delete a move': step({
      given: chosen,
      keeps: [
        'reports: what each field was given',
        'reports: nitrogen a hectare',
        'reports: diesel',
        'people: hours and pay',
      ],
      async take(life, chosen) {
        const move = life.pick(inStock(), chosen)
        if (!move) return undefined
        await life.call(ItemMovesApi.deleteItemMove, { _id: move._id })
        return named(move)
      },
    }),
    'carry goods away and back': step({
      given: fc.record({ chosen, amount: fc.integer({ min: 1, max: 5 }) }),
      keeps: 'everything',
      async take(life, { chosen, amount }) {
        const card = life.pick(cards(), chosen)
        const other = card && (await otherStore(life, card))
        // Checked first so that the card can give what is carried off. The step also ends here
        // when there is no card or no second store.
        if (!other || card.current_amount < amount) return undefined
        await transfer(life, card, other._id, amount)
        // The first transfer named no card to go to, so the one that took the goods is looked up
        // by store and name. The way back names the original card, so that the goods return to
        // that very one.
        const there = cards().find(({ store_id, name }) => store_id === other._id && name === card.name)!
        await transfer(life, there, card.store_id, amount, card._id)
        return `${amount} ${card.unit} of ${card.name}`
      },
    }),
    'move a card to the other store': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const card = life.pick(cards(), chosen)
        const other = card && (await otherStore(life, card))
        if (!other) return undefined
        // A complete transfer takes no amount: the card itself changes its store, with all that is
        // on it.
        const whole = { complete_transfer: true, source_store_item_id: card._id, destination_store_id: other._id }
        await life.call(StoreItemsApi.transferStoreItem, whole)
        return card.name
      },
    }),
    'give up a store and build another': step({
      given: fc.constant(0),
      keeps: 'everything',
      async take(life) {
        const [kept, old] = await life.call(StoresApi.getStores, {})
        if (!kept || !old) return undefined
        // Collected before the first transfer, as store_id changes with each one. The list also
        // gives the number of cards that is told at the end.
        const moved = cards().filter(({ store_id }) => store_id === old._id)
        for (const { _id: source_store_item_id } of moved)
          await life.call(StoreItemsApi.transferStoreItem, {
            complete_transfer: true,
            source_store_item_id,
            destination_store_id: kept._id,
          })
        // Deleted only once its cards have gone to the kept store. The store built next has the
        // same name but an id of its own.
        await life.call(StoresApi.deleteStore, { _id: old._id })
        await life.call(StoresApi.submitStore, { name: old.name, theme })
        return `${old.name} with ${moved.length} cards`
      },
    }),
    'goods go out by themselves': step({
      given: fc.record({
        chosen,
        begun: fc.integer({ min: -30, max: 60 }),
        repeat: fc.constantFrom('weekly', 'monthly'),
      }),
      async take(life, { chosen, begun, repeat: repeat_type }) {
        const card = life.pick(cards(), chosen)
        if (!card) return undefined
        const { _id: store_item_id, store_id } = card
        // A negative begun lies ahead: -30 starts the rule in 30 days, 60 started it 60 days ago.
        // This call only hands in the rule; the law below books what is due.
        const rule = { store_id, store_item_id, direction: -1, amount: 1, date: life.day(-begun), repeat_type } as const
        await life.call(StoreScheduledMoveRulesApi.submitStoreScheduledMoveRule, rule)
        return `${card.name}, ${repeat_type}, ${begun} days ago`
      },
    }),
    'merge cards of the same goods': step({
      given: chosen,
      weight: 2,
      keeps: [
        'stores: stocks',
        'reports: what each field was given',
        'reports: nitrogen a hectare',
        'reports: diesel',
        'people: hours and pay',
      ],
      async take(life, chosen) {
        const card = life.pick(cards(), chosen)
        // Looks for another card of the same product in the same store, since the server refuses
        // to merge across stores. Without a chosen card the store ids differ already, so productOf
        // is not asked about undefined.
        const other = cards().find(
          each => each._id !== card?._id && each.store_id === card?.store_id && productOf(each) === productOf(card),
        )
        if (!card || !other) return undefined
        await life.call(StoreItemsApi.mergeStoreItems, { sourceItem: card._id, destinationItem: other._id })
        return `${card.name} and ${other.name}`
      },
    }),
    'delete a card': step({
      given: chosen,
      keeps: [
        'crops: costs',
        'reports: what each field was given',
        'reports: nitrogen a hectare',
        'reports: diesel',
        'people: hours and pay',
      ],
      async take(life, chosen) {
        const card = life.pick(
          cards().filter(({ name }) => name.endsWith(' 2')),
          chosen,
        )
        if (!card) return undefined
        await life.call(StoreItemsApi.deleteStoreItem, { _id: card._id })
        return card.name
      },
    }),
  },

  figures: {
    // Adds up by product, so that merging cards does not show: 600 on one card and 400 on another
    // give 1000, as does the single card afterwards. A card without stats counts as 0, and the
    // sort makes the result independent of the order of the cards.
    async stocks(life, { to }) {
      const stats = await life.call(StoreItemsApi.getStats, { date_to: to })
      const all = new Map<string, number>()
      for (const card of cards())
        all.set(productOf(card), (all.get(productOf(card)) ?? 0) + (stats[card._id]?.amount ?? 0))
      // a card that some work made stays when that is called off, with nothing on it
      return [...all].filter(([, amount]) => amount).sort()
    },
  },

  laws: {
    async 'what goes out by itself does so once, from a card that is there'() {
      await bookScheduledMoves()
      const booked = inStock().length
      // The first run books whatever is due. The second finds nothing new to do if each booking is
      // remembered, so the number of moves must stay the same.
      await bookScheduledMoves()
      const again = inStock().length - booked
      if (again) throw new Error(`${again} moves were booked again`)
      for (const { store_item_id, store_id } of StoreScheduledMoveRules.find({ archived: null }).fetch()) {
        const card = StoreItems.findOne(store_item_id)
        // A live rule needs a live card in the rule's own store. Whatever deletes, merges or moves
        // a card must therefore end its rules or take them along.
        if (!card || card.archived || card.store_id !== store_id) throw new Error(`Moves of ${card?.name} go on`)
      }
    },
    async 'a card says the same in the list, on its page and in what is exported'(life) {
      const stores = await life.call(StoresApi.getStores, {})
      const asked = { stores: stores.map(({ _id }) => _id) }
      const lines = storesExport(stores, await life.call(ItemMovesApi.getItemMovesForStores, asked)).split('\n')
      const stats = await life.call(StoreItemsApi.getStats, {})
      for (const { _id, name, current_amount } of cards()) {
        const page = await life.call(ItemMovesApi.getItemMovesPage, { store_item_id: _id, page: 1, itemsPerPage: 10 })
        // The stored amount, the sum from the stats and the sum of the page have to be exactly
        // equal, without a tolerance. The page holds ten moves, but its amount covers them all.
        const told = [current_amount, stats[_id]?.amount ?? 0, page.amount]
        const sum = exportLine(t('packages.ui-stores.components.StoresExportDialog.export.sum'), current_amount)
        // A card without moves is not looked for in the export; 0 merely passes the check below.
        const exported = page.totalItems ? lines.indexOf(sum.trim()) : 0
        if (new Set(told).size > 1 || exported < 0) throw new Error(`${name}: ${told.join(', ')}, and not ${sum}`)
        // A line that was found is taken out, so that two cards with the same sum need two lines.
        if (page.totalItems) lines.splice(exported, 1)
      }
    },
    async 'a card holds on each day what had come by then, without what had gone'(life) {
      for (const days of [0, 30, 300]) {
        const date_to = life.day(-days)
        const stats = await life.call(StoreItemsApi.getStats, days ? { date_to } : {})
        for (const { _id, name } of cards()) {
          // For 0 days no date is given on either side, so moves dated ahead count as well. For 30
          // and 300 both sides stop at the end of that day.
          const until = days ? { date: { $lte: endOfDay(date_to) } } : {}
          const moves = ItemMoves.find({ archived: null, before_count: { $ne: true }, store_item_id: _id, ...until })
          // The direction is the sign: 1000 bought and 5 sold give 1000 - 5 = 995. Moves from
          // before the count are left out, as the opening stock already includes them.
          const sum = moves.fetch().reduce((total, { direction, amount }) => total + direction * amount, 0)
          const told = stats[_id]?.amount ?? 0
          // Adding fractions leaves tiny remainders, so a difference of up to 0.001 passes.
          if (Math.abs(sum - told) > 0.001) throw new Error(`${name}, ${days} days ago: ${told}, moves ${sum}`)
        }
      }
    },
  },
}
