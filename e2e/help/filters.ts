import type { Page } from 'playwright-core'

/** Chooses from a field of a form, a panel or a dialog. */
export async function choose(page: Page, field: string, option: string | RegExp): Promise<void> {
  await page.getByRole('combobox', { name: field, exact: true }).click()
  await page.getByRole('option', { name: option, exact: true }).first().click()
  await page.keyboard.press('Escape')
}

/** Filters the list of a page as its reader does. */
export async function filterBy(page: Page, field: string, option: string | RegExp): Promise<void> {
  await page
    .getByRole('button', { name: /^Filtry/ })
    .first()
    .click()
  await choose(page, field, option)
  await page.locator('.filter-menu').getByRole('button', { name: 'Zavřít' }).click()
}
