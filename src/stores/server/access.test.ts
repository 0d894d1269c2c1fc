/*
 * Calls the methods and subscriptions of stores as people with different roles, and checks what
 * they get, what is refused and what scheduled rules book. The tests share one server, company,
 * store and card and run in order, so what one leaves behind is there for the next. Moves into the
 * store stay on the card from the third test on, which is why the test of rules counts moves out
 * of it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { transact } from '../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { StoreScheduledMoveRules } from '../data/storeScheduledMoveRules.ts'
import './index.ts'
import { bookScheduledMoves } from './scheduledMoves.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let companyId: string
let store_id: string
let card: string
// The steps build on each other: the card needs the id of the store, and colleagues are later put
// into the company that Jana got with her account.
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  companyId = (await jana.call<{ companyId: string }>('Orvana_User_Me')).companyId
  store_id = await jana.call('Orvana_Stores_SubmitStore', { name: 'Sklad', theme: { color: '#FFFFFF', dark: false } })
  card = await jana.call('Orvana_StoreItems_SubmitStoreItem', {
    store_id,
    name: 'Ledek',
    type: 'fertilizer',
    unit: 't',
  })
})
afterAll(() => server.close())

/**
 * Joins Jana's company with the given roles in that company, so a refusal comes from the missing
 * role and not from being a stranger.
 */
const colleague = (name: string, ...roles: string[]) =>
  server.person(`${name}@farma.cz`, { companyId, roles: { [companyId]: roles } })
const refused = { error: 601 }
const move = (amount: number) => ({ store_item_id: card, direction: 1, amount })

test('who writes down work reads the cards and adds missing ones, and books no moves', async () => {
  const driver = await colleague('ridic', 'activities.owner.edit')
  // Expects the one card of the setup, so it has to run before anything adds another, as the call
  // below does.
  expect(await driver.call('Orvana_StoreItems_GetStoreItems', {})).toHaveLength(1)
  const product = { type: 'fertilizer', fertilizer_id: '3005', name: 'Močovina', unit: 'kg' }
  expect(await driver.call('Orvana_StoreManager_CreateStoreIfNoExists', { options: product, query: {} })).toBeTruthy()
  await expect(driver.call('Orvana_ItemMoves_SubmitItemMove', move(1))).rejects.toMatchObject(refused)
  await expect(driver.call('Orvana_ItemMoves_GetItemMoves', { store_item_id: card })).rejects.toMatchObject(refused)
})

test('who writes down work learns what the cards hold, and not what was paid for it', async () => {
  const _id = await jana.call('Orvana_ItemMoves_SubmitItemMove', { ...move(3), unit_price: 8000 })
  // Asks for the same card in four ways and for its move in a fifth, so that a price can't slip
  // out through one of them.
  const money = async (client: Client) => {
    await client.follow('Orvana_StoreItems_All')
    const stats = await client.call<Record<string, object>>('Orvana_StoreItems_GetStats', {})
    const answers = [
      client.all('Orvana.StoreItems').find(item => item._id === card),
      (await client.call<{ _id: string }[]>('Orvana_StoreItems_GetStoreItems', {})).find(item => item._id === card),
      await client.call('Orvana_StoreItems_GetStoreItem', { _id: card }),
      stats[card],
      await client.call('Orvana_ItemMoves_GetItemMove', { _id }),
    ]
    // The answers name their figures differently: cards have current_amount and current_price, a
    // move has amount and unit_price. The first one present counts, and a 0 would count as well.
    return answers.map(answer => {
      const { current_amount, current_price, amount, price, unit_price } = answer as Record<string, number>
      return [current_amount ?? amount, current_price ?? price ?? unit_price]
    })
  }
  const driver = await colleague('tomas', 'activities.owner.view', 'activities.owner.edit')
  expect(await money(driver)).toEqual([3, 3, 3, 3, 3].map(tonnes => [tonnes, undefined]))
  const storekeeper = await colleague('skladnik', 'stores.view')
  // Money spent is negative: 3 t at 8000 make -24 000 on the card, while the move itself keeps its
  // unit price of 8000.
  expect(await money(storekeeper)).toEqual([-24_000, -24_000, -24_000, -24_000, 8000].map(kc => [3, kc]))
  // The next test expects a single move on this card, so this one has to go.
  await jana.call('Orvana_ItemMoves_DeleteItemMove', { _id })
})

test('who only sees the stores changes nothing, and who sees fields learns what cards are called', async () => {
  await jana.call('Orvana_ItemMoves_SubmitItemMove', move(5))
  const [storekeeper, agronomist] = [await colleague('sklad', 'stores.view'), await colleague('agro', 'fields.view')]
  await expect(storekeeper.call('Orvana_Stores_DeleteStore', { _id: store_id })).rejects.toMatchObject(refused)
  await storekeeper.follow('Orvana_ItemMoves_All', card)
  expect(storekeeper.all('Orvana.ItemMoves')).toMatchObject([{ amount: 5 }])
  await agronomist.follow('Orvana_StoreItems_All', card)
  expect(agronomist.all('Orvana.StoreItems')).toMatchObject([{ _id: card, name: 'Ledek' }])
  // The card holds 5 t by now, so a missing amount means it was withheld and not that there was
  // none.
  expect(agronomist.all('Orvana.StoreItems')[0]).not.toHaveProperty('current_amount')
  await expect(agronomist.follow('Orvana_ItemMoves_All', card)).rejects.toMatchObject(refused)
  const pages = { itemsPerPage: 10, storeItemId: card }
  await storekeeper.follow('Orvana_ItemMoves_Filtered', pages)
  // The right is there, so this is refused for its argument: 501, where a missing right gives 601.
  await expect(storekeeper.follow('Orvana_ItemMoves_Filtered', { itemsPerPage: 0 })).rejects.toMatchObject({
    error: 501,
  })
  await expect(storekeeper.follow('Orvana_StoreItems_AdminAll', jana.userId)).rejects.toMatchObject(refused)
})

test('suppliers are shared by the company and by nobody else', async () => {
  // The blanks around the name are to be trimmed, and the foreign user_id must give way to that of
  // the caller.
  const supplier = { name: '  Agro Polná ', user_id: 'somebody' }
  const saved = await jana.call<{ _id: string }>('Orvana_Suppliers_SubmitSupplier', supplier)
  expect(saved).toMatchObject({ name: 'Agro Polná', user_id: jana.userId, company_id: companyId })
  const petr = await colleague('petr', 'stores.view', 'stores.edit')
  const karel = await server.person('karel@statek.cz')
  expect(await petr.call('Orvana_Suppliers_FindAllSuppliers', {})).toMatchObject([{ _id: saved._id }])
  expect(await karel.call('Orvana_Suppliers_FindAllSuppliers')).toEqual([])
  // Karel may edit suppliers in his own company, so he isn't refused with 601. One of another
  // company simply can't be found, which doesn't reveal that it exists.
  for (const attempt of [
    karel.call('Orvana_Suppliers_SubmitSupplier', { _id: saved._id, name: 'x' }),
    karel.call('Orvana_Suppliers_DeleteSupplier', { _id: saved._id }),
  ])
    await expect(attempt).rejects.toMatchObject({ error: 404 })
  await expect(petr.call('Orvana_Suppliers_SubmitSupplier', { name: ' ' })).rejects.toMatchObject({ error: 501 })
  await petr.call('Orvana_Suppliers_DeleteSupplier', { _id: saved._id })
  expect(await jana.call('Orvana_Suppliers_FindAllSuppliers')).toEqual([])
})

test('a rule books each of its days once, missed ones too, and a new plan books nothing of the past again', async () => {
  // Eight in the morning of a day counted back from today; a negative number lies ahead, so
  // daysAgo(-2) is the day after tomorrow.
  const daysAgo = (days: number) => new Date(new Date().setHours(8, 0, 0, 0) - days * 86_400_000)
  const rule = { store_id, store_item_id: card, direction: -1, amount: 2, date: daysAgo(3), repeat_type: 'daily' }
  const submit = (more: object = {}) =>
    jana.call<string>('Orvana_StoreScheduledMoveRules_SubmitStoreScheduledMoveRule', { ...rule, ...more })
  const booked = () => ItemMoves.find({ direction: -1, store_item_id: card }).count()
  const _id = await submit()
  // Saving the rule already books what is due: three days ago, two days ago, yesterday and today
  // make 4. The run after it finds nothing new.
  expect(booked()).toBe(4)
  await bookScheduledMoves()
  expect(booked()).toBe(4)
  await bookScheduledMoves(daysAgo(-2)) // the server was off for a day
  expect(booked()).toBe(6)
  expect(ItemMoves.findOne({ direction: -1 })).toMatchObject({ user_id: jana.userId, company_id: companyId })

  // The weekly plan falls on ten and three days ago, both before booked_to, and next on four days
  // ahead. So nothing is due and the count stays at 6.
  StoreScheduledMoveRules.update(_id, { $set: { booked_to: daysAgo(2) } })
  await submit({ _id, date: daysAgo(10), repeat_type: 'weekly' })
  expect(booked()).toBe(6)
  await expect(submit({ amount: 0 })).rejects.toMatchObject({ reason: 'stores.refusals.amount' })
  await jana.call('Orvana_StoreScheduledMoveRules_DeleteStoreScheduledMoveRule', { _id })
  // Twenty days ahead the weekly rule would have had days 4, 11 and 18 to book; once deleted it
  // books none.
  await bookScheduledMoves(daysAgo(-20))
  expect(booked()).toBe(6)
})

test('however many rules farms have, others are served while they are booked', async () => {
  const rule = { store_id, store_item_id: card, direction: 1, amount: 1, repeat_type: 'daily' } as const
  const owner = { user_id: jana.userId!, company_id: companyId }
  // Inserted directly, because saving through the method would book each rule at once and leave
  // nothing for the measured run. The owner is therefore filled in by hand.
  transact(() => {
    for (let i = 0; i < 300; i++) StoreScheduledMoveRules.insert({ ...rule, ...owner, date: new Date() })
  })
  // Booking 300 rules in one go would hold up everyone else, so the run has to give way several
  // times.
  expect(await turnsDuring(() => bookScheduledMoves())).toBeGreaterThan(3)
})
