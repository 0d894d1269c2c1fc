import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { CompanyItem } from '../src/eagri/data/portal/companiesApi.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, picture, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'

const farm = await startFarm()

async function send(page: Page) {
  const list = page.getByRole('dialog', { name: 'Export na Portál farmáře' })
  await list.getByRole('button', { name: 'Exportovat' }).click()
  const question = page.getByRole('dialog').filter({ hasText: 'Opravdu chcete aplikace odeslat' }).last()
  await question.getByRole('button', { name: 'Exportovat' }).click()
}

test('a month of fertilising reaches the portal once, although the portal and then the farmer’s own line break amid it', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  await client.follow('me')
  const { companies } = client.all('users')[0]!.profile as { companies: CompanyItem[] }
  // this user's portal breaks amid the first report
  const eagri = { ...companies[0]!.eagri, username: 'vypadek' }
  await client.call('Orvana_User_SaveEagriAccount', { ...companies[0], eagri })

  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/evidence/hnojiva-pudni-bloky/' })
  const now = new Date()
  const year = now.getFullYear() - (now.getMonth() < 6 ? 1 : 0)
  await page.getByRole('button', { name: 'Filtry', exact: true }).click()
  await page.getByLabel('Od', { exact: true }).fill(`01.04.${year}`)
  await page.getByLabel('Do', { exact: true }).fill(`30.04.${year}`)
  await page.keyboard.press('Tab')
  await page.getByText(`01.04.${year} - 30.04.${year}`).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Přidat k exportu na Portál farmáře' }).click()
  await page.getByText('Aktivity byly přidány').waitFor()

  await page.goto('/evidence/')
  await page.getByRole('button', { name: 'Export na Portál farmáře' }).click()
  await page.getByText('Ledek amonný s vápencem LAV 27').first().waitFor()
  await send(page)
  await page.getByText('Portál farmáře teď neodpovídá').waitFor()

  const method = 'Orvana_Eagri_ImportEPH'
  const sent = line.calls.get(method)!
  const lost = line.loseAnswer(method)
  await send(page)
  await lost
  line.mend()
  await page.getByText('Aplikace byly odeslány na Portál farmáře.').waitFor()
  expect(line.calls.get(method)).toBe(sent + 2)

  await page.getByText('Aplikace byly odeslány na Portál farmáře.').waitFor({ state: 'detached' })
  await send(page)
  await page.getByText('Aplikace byly odeslány na Portál farmáře.').waitFor()
  const type = 'eagriImportEPH'
  const runs = await client.call<{ created: Date }[]>('AppLogs_AppLogs_GetLastNImports', { n: 10, type })
  expect(runs).toHaveLength(3)
  await client.follow('Orvana_AppLogs_Filtered', runs[0]!.created, false, type)
  const lines = client.all('Orvana.AppLogs').map(({ message }) => message as string)
  const taken = lines.filter(text => text.endsWith(': přijato')).length
  expect(taken).toBeGreaterThan(5)
  expect(lines).toContain(`Portál farmáře potvrdil ${taken} z ${taken} aplikací, nových pro něj bylo 0.`)
  client.close()

  await page.getByRole('button', { name: 'Historie' }).click()
  await page
    .getByText(/: přijato$/)
    .first()
    .waitFor()
})

test('what the portal has left as it was is named in the dialog, grazing is no fault, and a cut line is told', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const worksOf = (activityType: string) =>
    client.call<{ _id: string }[]>('Kelmora_Activities_Filter', { activityType, limit: 1 })
  const [grazing] = await worksOf('pasturing')
  const [listed] = await client.call<{ activity_id: string }[]>('Orvana_Eagri_FindAllActivitiesToExport')
  const _id = listed!.activity_id
  const { inputs } = await client.call<{ inputs: { dose: number }[] }>('Kelmora_Activities_GetActivity', { _id })
  const corrected = inputs.map(input => ({ ...input, dose: input.dose + 1 }))
  await client.call('Kelmora_Activities_UpdateInputs', { ids: [_id], inputs: corrected, replaceInputs: true })
  await client.call('Orvana_Eagri_RemoveActivitiesFromExport')
  await client.call('Orvana_Eagri_AddToImportEPH', { activities: [_id, grazing!._id] })
  client.close()

  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/evidence/', width: 390 })
  const open = () => page.getByRole('button', { name: 'Export na Portál farmáře' }).click()
  const dialog = page.getByRole('dialog', { name: 'Export na Portál farmáře' })
  await open()
  await dialog.getByText('Pastva (1)').waitFor()
  expect(await dialog.getByRole('alert').count()).toBe(0)
  await send(page)
  await dialog.getByRole('alert').getByText('na portálu už je v jiném znění').first().waitFor()
  await picture(page, 'portal-export-390')

  await dialog.getByRole('button', { name: 'Historie' }).click()
  const history = page.getByRole('dialog', { name: 'Historie' })
  await history.getByText(/^Portál farmáře potvrdil 0 z /).waitFor()
  expect(await history.locator('li, tbody tr').first().innerText()).toContain('Portál farmáře potvrdil')
  await history.getByRole('button', { name: 'Zavřít' }).last().click()
  await dialog.getByRole('combobox').first().click()
  await page.getByRole('option', { name: 'Přidat nové a přepsat stávající aplikace' }).click()
  await send(page)
  await page.getByText('Aplikace byly odeslány na Portál farmáře.').waitFor()

  await dialog.getByRole('button', { name: 'Zavřít' }).last().click()
  line.cut()
  await open()
  await dialog.getByText('Jste bez připojení').waitFor()
  line.mend()
  await dialog.getByText('Pastva (1)').waitFor()
})
