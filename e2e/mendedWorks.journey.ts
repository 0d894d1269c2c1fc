/*
 * Queues two works of one kind on a phone-width page while the line is cut, removes the fuel
 * stores from the server meanwhile, and lets the line send works that are then refused. Each
 * refused work is opened and mended on its own, with the page replaced between the steps. Whatever
 * outlives a page does so through the storage of the shared browser context. The client talks to
 * the farm directly, so it keeps working while the line is cut.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'
import { isReady } from './help/phone.ts'

const farm = await startFarm()
const offline = { ...farm, opensOffline: true }

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click()
const note = (page: Page) => page.getByLabel('Poznámka')
/**
 * The text matches as a substring, so 'horní pole' would also find an entry reading 'horní pole,
 * opraveno'.
 */
const refused = (page: Page, name: string) => page.getByRole('alert').getByRole('listitem').filter({ hasText: name })

const fuelStore = (page: Page) => page.getByRole('combobox', { name: 'Nafta ze skladu' })
const open = (page: Page, name: string) =>
  refused(page, name).getByRole('button', { name: 'Otevřít a opravit' }).click()
/**
 * A store has to be picked anew, because the one the work was queued with has been deleted.
 */
async function save(page: Page) {
  await fuelStore(page).click()
  await page.getByRole('option', { name: 'Čerpací stanice' }).click()
  await press(page, 'Uložit aktivitu')
}

/** As a phone does it with whatever lies in the background. */
async function end(page: Page): Promise<Page> {
  // The new page opens in the same context and so shares localStorage with the old one, which is
  // closed without saving its form.
  const next = await page.context().newPage()
  await page.close()
  await next.goto('/aktivity/')
  await next.getByText(/se neuložil/).waitFor()
  await press(next, 'Zobrazit')
  return next
}

interface Work {
  _id: string
  note?: string
  machine_id?: string
}

test('of two refused works of one kind each is mended for itself, though the phone ends the page halfway', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const line = await openLine(offline)
  const page = await openPage(line.farm, { as: 'farmer', path: '/aktivity/', width: 390 })
  await isReady(page)
  line.cut()
  for (const text of ['horní pole', 'dolní pole']) {
    await press(page, 'Nová aktivita')
    // the list that is still there names this kind of work too
    await page.getByText('Vyberte typ aktivity').waitFor()
    await page.getByText('24 - Zavlažování').click()
    await page.getByRole('listitem').getByRole('button', { pressed: false }).first().click()
    await page.getByRole('button', { name: /^Pokračovat/ }).click()
    await note(page).fill(text)
    await page.getByLabel('Spotřeba nafty').fill('20')
    // The form fills in the store itself. Saved earlier, the work would name none, and deleting
    // the stores would not touch it.
    await expect.poll(() => fuelStore(page).inputValue()).not.toBe('')
    await press(page, 'Uložit aktivitu')
    await press(page, 'Odeslat později')
  }
  await page.getByText('2 práce čekají na signál').waitFor()
  const cards = await client.call<{ _id: string; type?: string }[]>('Orvana_StoreItems_GetStoreItems', {})
  for (const { _id } of cards.filter(({ type }) => type === 'fuel'))
    await client.call('Orvana_StoreItems_DeleteStoreItem', { _id })
  line.mend()

  const first = await end(page)
  await open(first, 'horní pole')
  await note(first).fill('horní pole, opraveno')
  // The correction is not saved as a work yet. It must have reached localStorage before the page
  // closes, or the next page has nothing to restore.
  await expect.poll(() => first.evaluate(() => JSON.stringify(localStorage))).toContain('opraveno')

  const second = await end(first)
  await open(second, 'dolní pole')
  expect(await note(second).inputValue()).toBe('dolní pole')
  // nobody has named one, though the farmer mostly drives the same
  expect(await second.getByRole('combobox', { name: 'Stroj' }).inputValue()).toBe('')
  await save(second)
  await refused(second, 'dolní pole').waitFor({ state: 'detached' })

  await open(second, 'horní pole')
  await expect.poll(() => note(second).inputValue()).toBe('horní pole, opraveno')
  await save(second)
  await second.getByText(/se neuložil/).waitFor({ state: 'detached' })
  const works = await client.call<Work[]>('Kelmora_Activities_GetTimeline', { activityType: 'irrigating' })
  const mine = works.filter(work => /pole/.test(work.note ?? ''))
  // Joining note and machine leaves a trailing comma when no machine is set: 'dolní pole' and ''
  // give 'dolní pole,'. Two entries also show that neither work was stored twice.
  expect(mine.map(work => [work.note, work.machine_id ?? ''].join()).sort()).toEqual([
    'dolní pole,',
    'horní pole, opraveno,',
  ])
  client.close()
})
