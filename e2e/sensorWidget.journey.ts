/*
 * Follows an embeddable widget from both sides: the owner's settings dialog stays open in one page
 * while a visitor who is not signed in looks at a foreign page in another. That foreign page comes
 * from a small local server which holds the markup copied from the dialog. The same markup is
 * shown before the widget is switched on, while it is on, and after it is off again.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { emptyPage, openPage, picture, startFarm } from './help/farm.ts'

const farm = await startFarm()

/** Somebody's own page with what Orvana gave him to put there. */
async function foreignPage(markup: string): Promise<string> {
  const server = createServer((_, answer) => {
    answer.setHeader('content-type', 'text/html; charset=utf-8')
    answer.end(`<!doctype html><title>Obec</title><h1>Počasí u nás</h1>${markup}`)
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  // Registers with the running test, so this function has to be called from within one.
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('a station that its owner publishes shows on the page of another, until he switches it off', async () => {
  const owner = await openPage(farm, { as: 'farmer', path: '/senzory/' })
  await owner.getByRole('tab', { name: 'Za humny' }).click()
  await owner.getByRole('button', { name: 'Widget na web' }).first().click()
  const settings = owner.getByRole('dialog', { name: 'Widget na web' })
  const markup = await settings.getByRole('textbox', { name: 'Zkopírovat' }).inputValue()
  expect(markup).toMatch(/^<!-- ORVANA WIDGET -->\n<iframe src="http:\/\/localhost:\d+\/widget\/\w+" frameborder="0"/)

  const visitor = await emptyPage(farm, { width: 390 })
  await visitor.goto(await foreignPage(markup))
  // Looked up anew at each use, so it survives the reload and the later visits.
  const widget = visitor.frameLocator('iframe')
  await widget.getByText('Tento widget není zapnutý').waitFor()

  await settings.getByLabel('Grafy s historií').check()
  await settings.getByRole('button', { name: 'Zapnout widget' }).click()
  await settings.getByText('Widget je zapnutý').waitFor()
  // The visitor may reload only after this, or he could still get the old state.
  await settings.getByText('Uloženo v pořádku').waitFor()
  await visitor.reload()
  await widget.getByRole('heading', { name: 'Historie' }).scrollIntoViewIfNeeded()
  await widget.getByRole('img', { name: /^Teplota vzduchu: od/ }).waitFor()
  expect(await widget.getByRole('heading', { name: 'Predikce' }).count()).toBe(0)
  await picture(visitor, 'sensor-widget')

  // nothing else of the program may stand in a frame, nor open for a visitor
  await visitor.goto(await foreignPage(`<iframe src="${farm.url}/senzory/"></iframe>`))
  // Frame 0 is the page itself and 1 the embedded one, which ends at the browser's error page when
  // framing is refused.
  await expect.poll(() => visitor.frames()[1]?.url()).toMatch(/^chrome-error/)
  expect(farm.complaints.splice(0).join()).toContain('frame-ancestors')
  await visitor.goto(`${farm.url}/senzory/`)
  await visitor.waitForURL(/prihlaseni/)

  await settings.getByRole('button', { name: 'Vypnout widget' }).click()
  await settings.getByText('Widget je vypnutý').waitFor()
  await settings.getByText('Uloženo v pořádku').waitFor()
  await visitor.goto(await foreignPage(markup))
  await widget.getByText('Tento widget není zapnutý').waitFor()
  expect(await widget.getByRole('img').count()).toBe(0)
})
