import type { Page } from 'playwright-core'

/** All fields in one table: cards show the largest of a district first. The choice of the table is the user's own. */
export async function allFields(page: Page): Promise<Page> {
  await page.getByRole('button', { name: 'Tabulka' }).click()
  await page.getByRole('combobox', { name: 'Řádků na stránku' }).click()
  await page.getByRole('option', { name: 'Vše' }).click()
  return page
}
