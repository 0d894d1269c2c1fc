import type { Page } from 'playwright-core'
import { test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()

const FIRM = '/muj-ucet?active=pf'
const heading = (page: Page) => page.getByRole('heading', { name: 'Firma a Portál farmáře' })

test('whoever becomes an administrator finds the farm’s firm, and what he mends is mended for its founder', async () => {
  const colleague = await openPage(farm, { as: 'storekeeper', path: FIRM })
  await colleague.getByRole('heading', { name: 'Moje údaje' }).waitFor()
  await colleague.getByText('Koho požádat: Jana Novotná.').waitFor()
  await heading(colleague).waitFor({ state: 'detached' })

  const founder = await openPage(farm, { as: 'farmer', path: '/lide/' })
  await founder.getByRole('link', { name: 'Petr Skála' }).first().click()
  await founder.getByRole('tab', { name: 'Oprávnění' }).click()
  await founder.getByRole('checkbox', { name: 'Smí všechno a určuje, co smějí ostatní' }).click()
  await founder.getByText('Kolega je teď správcem firmy').waitFor()

  await heading(colleague).click()
  const row = colleague.getByRole('row', { name: /Farma Horní Lhota/ })
  await row.getByRole('button', { name: 'Další možnosti' }).click()
  await colleague.getByText('Upravit', { exact: true }).click()
  const dialog = colleague.getByRole('dialog')
  await dialog.getByLabel('Firma', { exact: true }).fill('Farma Horní Lhota s.r.o.')
  const number = dialog.getByLabel('IČO')
  const right = await number.inputValue()
  await number.fill('12345678')
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  const wrong = dialog.getByText('Takové IČO žádná firma nemá')
  await wrong.waitFor()
  await number.fill(right)
  await wrong.waitFor({ state: 'detached' })
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  await dialog.waitFor({ state: 'detached' })

  await founder.goto(FIRM)
  await founder.getByRole('row', { name: /Farma Horní Lhota s\.r\.o\./ }).waitFor()
})
