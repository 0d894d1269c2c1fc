import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'
import { Client } from '../../src/platform/testing/server/client.ts'
import { type Farm, people } from './farm.ts'

/** All fields in one table: cards show the largest of a district first. The choice of the table is the user's own. */
export async function allFields(page: Page): Promise<Page> {
  await page.getByRole('button', { name: 'Tabulka' }).click()
  await page.getByRole('combobox', { name: 'Řádků na stránku' }).click()
  await page.getByRole('option', { name: 'Vše' }).click()
  return page
}

/** Wheat and barley, as the code list numbers them. */
export const [WHEAT, BARLEY] = ['105', '96']

type Grown = [crop: string, from: number, to: number, covered_area?: number]
/** New fields, whose crops began and ended so many days ago: what the sample's grow depends on the season. */
export async function growOn(farm: Farm, fields: Record<string, Grown[]>, size = 2): Promise<void> {
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000)
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  for (const [name, crops] of Object.entries(fields)) {
    const land_area_id = await client.call<string>('Orvana_Fields_CreateField', {
      name,
      size,
      valid_from: daysAgo(400),
    })
    for (const [crop_id, from, to, covered_area] of crops) {
      const grown = { crop_id, covered_area, valid_from: daysAgo(from), valid_to: daysAgo(to) }
      await client.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, ...grown })
    }
  }
  client.close()
}

/** In the list of all fields, which shows the largest first, those of a name alone. */
export async function findField(list: Locator, name: string, count: number): Promise<void> {
  await list.getByPlaceholder('Název, kód nebo výměra pole').fill(name)
  await expect.poll(() => list.getByRole('listitem').count()).toBe(count)
}
