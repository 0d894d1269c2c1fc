import type { Page } from 'playwright-core'
import { test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, startFarm } from './help/farm.ts'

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

test('a person and a machine say that their firm was deleted', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const save = (name: string) => client.call<{ savedCompanyId: string }>('Orvana_User_SaveEagriAccount', { name })
  await save('Lhota služby')
  const { savedCompanyId: firm } = await save('Lhota lesy')
  const machine = (name: string) =>
    client.call<string>('Kelmora_Machines_SubmitMachine', { name, company_branch_id: firm })
  const [kept, sold] = [await machine('Zetor z lesa'), await machine('Prodaný vyvážeč')]
  const person = await client.call<string>('Orvana_Users_CreateOrUpdateUserInCompany', {
    emails: [{ address: 'lesnik@farma.cz' }],
    profile: { name: 'Karel Lesník', company_branch_id: firm, machine_id: [sold] },
  })
  await client.call('Orvana_User_DeleteCompany', { _id: firm })
  await client.call('Kelmora_Machines_RemoveMachine', { _id: sold })
  client.close()

  const page = await openPage(farm, { as: 'farmer', path: `/lide/uprava/${person}` })
  await page.getByRole('button', { name: 'Upravit', exact: true }).click()
  for (const text of ['smazaný podnik', 'nedostupný stroj']) await page.getByRole('dialog').getByText(text).waitFor()
  await page.goto(`/stroje/uprava/${kept}`)
  await page.getByRole('button', { name: 'Upravit', exact: true }).click()
  await page.getByRole('dialog').getByText('smazaný podnik').waitFor()
})
