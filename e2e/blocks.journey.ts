/*
 * Checks how the pages of soil blocks save changes to fields: late answers, land that another
 * field already covers, fields taken out, and hectares that change. The first two tests go through
 * a line that can hold back an answer, the others talk to the farm directly. All of them share one
 * farm and alter its fields, so each test that needs particular fields reads the list afresh and
 * picks from a different place in it.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'
import { fieldsOf } from './help/map.ts'

const farm = await startFarm()

/** Renames a field in the list of its soil block; the answer to that comes late. */
async function renameLate(name: string): Promise<{ page: Page; answered: Promise<unknown> }> {
  // The page has to be opened at the line's own farm, not at the shared one, or the delay wouldn't
  // touch its calls.
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/parcely/8120507' })
  await page.getByLabel('Název pole').first().fill(name)
  // Set before the click, so that the answer to this very save is the one held back.
  line.delayAnswer('Orvana_EagriLandAreas_UpdateFieldsByList', 5000)
  await page.getByRole('button', { name: 'Uložit' }).click()
  // The wait starts here but isn't awaited, so the caller can move on while the save is pending.
  // It is wrapped in an object because an async function would otherwise wait for it before
  // returning.
  return { page, answered: page.getByText(/Uloženo v pořádku|takže platí/).waitFor() }
}

test('a late answer takes nobody away from what he writes elsewhere, and he learns that the change is stored', async () => {
  const { page, answered } = await renameLate('U Kříže')
  await page.getByRole('button', { name: 'Zpět' }).last().click()
  // Only the form is given up here. The rename has already been sent, which is why its answer
  // still comes.
  await page.getByRole('button', { name: 'Zahodit změny' }).click()
  await page.getByRole('tab', { name: 'Areály' }).waitFor()
  await page.getByRole('button', { name: 'Přidat pole' }).click()
  const name = page.getByRole('dialog').getByLabel('Název')
  await name.fill('Rozepsané')
  await answered
  // Had the late answer moved the page or closed the dialog, the half-written name would be gone.
  expect(await name.inputValue()).toBe('Rozepsané')
})

test('whoever goes on by a link while a change is being saved stays there', async () => {
  const { page, answered } = await renameLate('Za křížem')
  await page.getByRole('link', { name: 'Sklady' }).click()
  await answered
  // Looked for after the answer has come, since the link had led here before it and the answer
  // must not lead away again.
  await page.getByRole('heading', { name: 'Sklady' }).waitFor()
})

test('nobody is told to add a field where one of another block lies, and whoever does so decides about it', async () => {
  const fields = (await fieldsOf(farm, 'farmer')).filter(({ land_area }) => land_area?.IDDPB)
  // The test needs two fields of different blocks, and the cast merely tells the compiler that
  // both exist.
  const [field, other] = fields as [(typeof fields)[0], (typeof fields)[0]]
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const { landAreas } = await client.call<{ landAreas: { _id: string; land_area: { IDDPB: string } }[] }>(
    'Orvana_EagriLandAreas_GetLandAreasFiltered',
    {},
  )
  // Finds the record of the other field's block by its code, because the call below wants an id.
  const { _id: land_area_id } = landAreas.find(({ land_area }) => land_area.IDDPB === other.land_area!.IDDPB)!
  // Books the first field under the other block while its ground stays where it was. The object
  // "field" was read earlier and still carries the code of its old block, which the steps below
  // open.
  await client.call('Orvana_Fields_ChangeLandArea', { _id: field._id, land_area_id })
  client.close()

  const page = await openPage(farm, { as: 'farmer', path: '/lpis/kontrola' })
  const block = page.locator('.v-card').filter({ hasText: `#${field.land_area!.IDDPB}` })
  await block.getByText(`Tuto půdu už mají vaše pole: ${field.name}`).waitFor()
  // The block may name the field in the way but offer no button. The text is awaited first, as
  // count() doesn't wait.
  expect(await block.getByRole('button').count()).toBe(0)

  await page.goto(`${farm.url}/parcely/${field.land_area!.IDDPB}`)
  await page.getByRole('button', { name: 'Přidat pole' }).click()
  await page.getByLabel('Název pole').fill('Podruhé')
  await page.getByLabel('Výměra (ha)').fill('1')
  await page.getByRole('button', { name: 'Uložit' }).click()
  const question = page.getByRole('dialog').filter({ hasText: 'Pole leží na jiném poli' })
  // Cancelling stores nothing and leaves the page naming the field that holds the land. The same
  // locator finds the dialog again after the second save, and this time the user goes ahead.
  await question.getByRole('button', { name: 'Zrušit' }).click()
  await page.getByText(`Tuto půdu už mají vaše pole: ${field.name}`).waitFor()
  await page.getByRole('button', { name: 'Uložit' }).click()
  await question.getByRole('button', { name: 'Přesto uložit' }).click()
  await page.getByText('Pole půdního bloku byla uložena').waitFor()
})

test('whoever takes a field out of its block’s list says whether it ends or is archived', async () => {
  // Takes the last field that has a block, clear of the first one, which the test above has moved.
  const [field] = (await fieldsOf(farm, 'farmer')).filter(({ land_area }) => land_area?.IDDPB).slice(-1)
  const path = `/parcely/${field!.land_area!.IDDPB}`
  const page = await openPage(farm, { as: 'farmer', path })
  await page.getByRole('button', { name: `Odebrat ${field!.name}`, exact: true }).click()
  await page.getByRole('button', { name: 'Uložit' }).click()
  // The save is held up until a reason is given, and choosing one takes the message away even
  // before the next save.
  await page.getByText('Vyberte prosím, proč pole odebíráte').waitFor()
  await page.getByRole('radio', { name: 'Přestávám tu hospodařit' }).click()
  await page.getByText('Vyberte prosím, proč pole odebíráte').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Uložit' }).click()
  await page.getByText('Pole půdního bloku byla uložena').waitFor()
  await page.goto(farm.url + path)
  const row = page.getByRole('group', { name: field!.name, exact: true })
  // A field that ends stays in the list of its block and gets a closing date.
  expect(await row.getByLabel('Platí do').inputValue()).not.toBe('')
})

test('on a phone, whoever changes hectares of several fields is taken to the question why', async () => {
  // Takes the fourth field with a block.
  const [, , , field] = (await fieldsOf(farm, 'farmer')).filter(({ land_area }) => land_area?.IDDPB)
  const page = await openPage(farm, { as: 'farmer', path: `/parcely/${field!.land_area!.IDDPB}`, width: 390 })
  const sizes = page.getByLabel('Výměra (ha)')
  await sizes.first().waitFor()
  // The input uses a decimal comma, which Number() would turn into NaN.
  const whole = Number((await sizes.first().inputValue()).replace(',', '.'))
  for (const i of [1, 2]) {
    await page.getByRole('button', { name: 'Přidat pole' }).click()
    await page.getByLabel('Název pole').nth(i).fill(`Díl ${i}`)
  }
  // Writes a share of the block's first size, cut down to two decimals so that the parts can't add
  // up to more than the whole. From 5.37 ha, 0.3 gives 1.611 and so "1,61". Three of those make
  // 4.83 and leave 0.54 uncovered.
  const fill = (i: number, share: number) =>
    sizes.nth(i).fill(String(Math.floor(whole * share * 100) / 100).replace('.', ','))
  for (const i of [0, 1, 2]) await fill(i, 0.3)
  await page.getByRole('button', { name: 'Uložit' }).click()
  // a tenth of the land is no field's any more
  await page.getByRole('dialog', { name: 'Ubude vám' }).getByRole('button', { name: 'Přesto uložit' }).click()
  await page.getByText('Pole půdního bloku byla uložena').waitFor()

  // Opens the block again, so that the next change starts from the three stored fields. "whole"
  // keeps the size read at the beginning.
  await page.goto(`${farm.url}/parcely/${field!.land_area!.IDDPB}`)
  await sizes.nth(2).waitFor()
  await fill(0, 0.1)
  await page.getByRole('button', { name: 'Uložit' }).click()
  const question = page.getByRole('group', { name: 'Proč se výměra mění?' })
  await question.getByText('Vyberte prosím, proč se výměra mění').waitFor()
  // The box is measured from the top of the visible area, so the question must lie wholly between
  // 0 and 844 without any scrolling by the user.
  const { y, height } = (await question.boundingBox())!
  expect(y > 0 && y + height < 844).toBe(true)
})
