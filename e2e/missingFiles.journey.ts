/*
 * Cuts the line before a part of the program has been loaded, and checks that a notice appears and
 * that the part can still be had later. Both tests start from a fresh page with no service worker,
 * since a stored copy would open without the line and no notice would come. The first test asks
 * again by hand, while the second waits for the part to arrive by itself.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { emptyPage, picture, signIn, startFarm } from './help/farm.ts'

const farm = await startFarm()

/** On a device that has stored nothing of the program: each part comes over the line when it is first asked for. */
async function openFields(width?: number): Promise<Page> {
  const page = await emptyPage(farm, { width })
  // This has to be registered before signIn loads the program, as init scripts run ahead of the
  // page's own scripts.
  await page.addInitScript(() => Reflect.deleteProperty(Navigator.prototype, 'serviceWorker'))
  await signIn(page, farm, 'farmer', '/pole/')
  await page.getByRole('tab', { name: 'Areály' }).waitFor()
  return page
}

test('a window that the cut line kept closed opens when it is asked for again', async () => {
  const page = await openFields()
  const notice = page.getByRole('alertdialog', { name: 'Tato část se nenačetla' })
  const line = page.context()
  const crop = page.locator('.crop').getByRole('button').first()
  await crop.waitFor()
  await line.setOffline(true)
  await crop.click()
  await notice.waitFor()
  await picture(page, 'part-notice')
  // The line is still cut here, so the retry fails too and the notice is still there to be closed.
  await notice.getByRole('button', { name: 'Zkusit znovu' }).click()
  await notice.getByRole('button', { name: 'Zavřít' }).click()
  await notice.waitFor({ state: 'detached' })
  await line.setOffline(false)
  // The same button must load the window afresh; a remembered failure would keep it closed for
  // good.
  await crop.click()
  await page.getByRole('dialog', { name: 'Plodina na poli' }).waitFor()
})

test('a tab and a page that the cut line kept away come with the line', async () => {
  const page = await openFields(390)
  const notice = page.getByRole('alertdialog', { name: 'Tato část se nenačetla' })
  const line = page.context()
  await line.setOffline(true)
  await page.getByRole('tab', { name: 'Areály' }).click()
  await notice.waitFor()
  await picture(page, 'part-notice-phone')
  // the rest of the page goes on without it
  await page.getByRole('tab', { name: 'Pole' }).click()
  await notice.waitFor({ state: 'detached' })
  await page.getByRole('tab', { name: 'Areály' }).click()
  await notice.waitFor()
  // Nothing is clicked after this. The tab that is already chosen fills in, and the notice goes
  // with it.
  await line.setOffline(false)
  await page.getByText('Zatím nemáte žádný areál').waitFor()
  expect(await notice.count()).toBe(0)

  await line.setOffline(true)
  await page.getByRole('button', { name: 'Otevřít menu' }).click()
  await page.getByRole('link', { name: 'Sklady' }).click()
  await notice.waitFor()
  // Again no retry is pressed: the page chosen from the menu appears once the line is back.
  await line.setOffline(false)
  await page.getByRole('heading', { name: 'Sklady' }).waitFor()
})
