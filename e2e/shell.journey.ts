/*
 * Walks a browser through the frame of the application: signing up, being led away from pages one
 * may not see, the menu, dialogs, the Back button and the keyboard. One farm is started when the
 * module loads, and each test opens its own page on it, signed in as somebody or as nobody. The
 * first test makes an account of its own and needs its steps in the order written, since signing
 * in again relies on what was stored before. Steps wait for what appears on the page or in its
 * address, not for a fixed time.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, openTab, type Person, startFarm } from './help/farm.ts'
import { findSerious } from './help/widgets.ts'

/**
 * Awaited at module level, so no test is registered before the farm has started.
 */
const farm = await startFarm()

/**
 * The name of the button holds the name of the person, so it is found only while Eva Malá is
 * signed in.
 */
const account = (page: Page) => page.getByRole('button', { name: 'Účet: Eva Malá' })

/** Whoever has no fields yet is asked for them wherever he starts. */
async function passWelcome(page: Page) {
  const welcome = page.getByRole('dialog')
  // Escape pressed before the dialog is there would close nothing, and the dialog would then cover
  // what the test clicks next.
  await welcome.waitFor()
  await page.keyboard.press('Escape')
  await welcome.waitFor({ state: 'detached' })
}

/**
 * Gives back the box itself and not its text, so that one caller can fill it and another read it.
 * Eva must be signed in, with no dialog open.
 */
async function openFarmDescription(page: Page) {
  await account(page).click()
  await page.getByRole('link', { name: 'Eva Malá' }).click()
  await page.getByRole('button', { name: 'O farmě' }).click()
  return page.getByLabel('Rostlinná výroba')
}

test('a new farm names its firm, describes itself, and finds it again after signing out and in', async () => {
  const page = await openPage(farm, { path: '/novy-ucet' })
  await page.getByLabel('Jméno a příjmení').fill('Eva Malá')
  await page.getByLabel('E-mail').fill('eva@statek.example')
  await page.getByLabel('Telefon').fill('777 123 456')
  await page.locator('input[type=password]').fill('zelene-pole')
  await page.getByRole('button', { name: 'Založit účet' }).click()
  // Without exact, a label that merely contains these letters would match as well.
  await page.getByLabel('IČO', { exact: true }).fill('12345678')
  await page.getByLabel('Název firmy').fill('ZD Dolní Lhota')
  await page.getByRole('button', { name: 'Uložit a pokračovat' }).click()
  // The last digit of an IČO checks the other seven: 1·8 + 2·7 + 3·6 + 4·5 + 5·4 + 6·3 + 7·2 =
  // 112, which leaves 2 after division by 11, and 11 − 2 = 9. So 12345678 is refused and 12345679
  // passes.
  const wrong = page.getByText('Takové IČO žádná firma nemá')
  await wrong.waitFor()
  // Emptied first, so that the full name read below can only come from the number and not from
  // what was typed.
  await page.getByLabel('Název firmy').fill('')
  await page.getByLabel('IČO', { exact: true }).fill('12345679')
  await wrong.waitFor({ state: 'detached' })
  const name = page.getByLabel('Název firmy')
  await expect.poll(() => name.inputValue()).toBe('Zemědělské družstvo Dolní Lhota')
  await page.getByRole('button', { name: 'Uložit a pokračovat' }).click()
  await passWelcome(page)
  // Finds a step by its title, so the text looked for must stand in that very step and not just
  // somewhere on the page.
  const step = (title: string) => page.locator('.collection-item', { hasText: title })
  await step('Pojmenujte svou firmu').getByText('Zemědělské družstvo Dolní Lhota').waitFor()
  await step('Přidejte traktor').getByRole('link', { name: 'Přidat první traktor' }).waitFor()

  await (await openFarmDescription(page)).fill('len, mák a hrách')
  await page.getByRole('button', { name: 'Uložit' }).click()
  // Signing out before this message could overtake the saving.
  await page.getByText('Uloženo').waitFor()
  await account(page).click()
  await page.getByText('Odhlásit se').last().click()

  await page.getByLabel('E-mail').fill('eva@statek.example')
  await page.locator('input[type=password]').fill('zelene-pole')
  await page.keyboard.press('Enter')
  // The farm still has no fields, so the welcome comes again.
  await passWelcome(page)
  expect(await (await openFarmDescription(page)).inputValue()).toBe('len, mák a hrách')
})

test('who may only see the warehouses starts where he may be, and no address leads him elsewhere', async () => {
  const page = await openPage(farm, { as: 'storekeeper' })
  // his own account, for as long as the warehouses have no page
  const start = /\/(muj-ucet|sklady\/)$/
  // The pattern is tried on the whole address, which is why it is tied to the end only.
  await page.waitForURL(start)
  for (const path of ['/pole/', '/mapa', '/lide/', '/zvirata/nova']) {
    // Loads the address anew, as if it were typed, so no link or menu has a say in where he ends.
    await page.goto(path)
    await page.waitForURL(start)
  }
  expect(await page.getByRole('navigation').getByRole('link', { name: 'Pole' }).count()).toBe(0)
  await page.goto('/sklady/')
  await page.getByRole('heading', { name: 'Sklady' }).waitFor()
})

test('the pages can be read and used by anybody, on a phone too', async () => {
  // One page goes through all its addresses in turn, and what is found at each is checked at two
  // widths.
  const look = async (as: Person | undefined, pages: Record<string, string>) => {
    const page = await openPage(farm, { as })
    for (const [path, text] of Object.entries(pages)) {
      // The round before left the window as narrow as a phone.
      await page.setViewportSize({ width: 1280, height: 800 })
      await page.goto(path)
      // Waits for words of the page itself; checked too early, a page that is still empty would
      // have nothing to find.
      await page.getByText(text).first().waitFor()
      // A soft expectation notes the failure and goes on, so one run names all the addresses with
      // findings.
      expect.soft(await findSerious(page), path).toEqual([])
      await page.setViewportSize({ width: 390, height: 844 })
      expect.soft(await findSerious(page), `${path} on a phone`).toEqual([])
    }
  }
  await Promise.all([
    look(undefined, {
      '/prihlaseni': 'Zapomněli jste heslo?',
      '/novy-ucet': 'Založte si farmu',
      '/nove-heslo': 'Poslat odkaz',
      '/podpora': 'Podpora',
    }),
    look('farmer', {
      '/mapa': 'Zobrazit vše',
      '/pole/': 'Klínek',
      '/muj-ucet': 'O farmě',
      '/zaznamy/lpis': 'Počet chyb',
      '/sklady/': 'Sklady',
      '/neznama': 'Orvana',
    }),
  ])
})

test('the menu shows the entry of the open page, also where it is longer than the screen', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/nemovitosti/platby' })
  const menu = page.getByRole('navigation', { name: 'Hlavní menu' })
  // toJSON turns the rectangle into a plain object, which can be handed over from the browser to
  // the test.
  const place = (of: Locator) => of.evaluate(element => element.getBoundingClientRect().toJSON() as DOMRect)
  const payments = menu.getByRole('link', { name: 'Platby' })
  const below = menu.getByRole('button', { name: 'Sbalit menu' })
  // The entry must end above the button that stands below the list: a bottom of 640 against a top
  // of 700 passes, a bottom of 900 means that the entry is still out of sight.
  await expect.poll(async () => (await place(payments)).bottom <= (await place(below)).top).toBe(true)

  await below.click()
  const all = menu.getByRole('link').or(menu.getByRole('button'))
  // one question to the page: twenty of them outlast the patience of a busy machine
  const highest = () =>
    all.evaluateAll(entries => Math.max(...entries.map(entry => entry.getBoundingClientRect().height)))
  // The button changes its name once the menu is folded; heights measured earlier would be those
  // of the wide menu.
  await menu.getByRole('button', { name: 'Rozbalit menu' }).waitFor()
  await expect.poll(highest).toBeLessThan(60)
})

test('a dialog closes by keyboard and gives it back to where it was', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/mapa' })
  await page.getByRole('button', { name: 'Nastavení mapy' }).click()
  // Pressing a key on a locator focuses it first, so this button is the place to which the
  // keyboard has to return.
  const reset = page.getByRole('button', { name: 'Přepočítat výřez' })
  await reset.press('Enter')
  const question = page.getByRole('dialog', { name: 'Přepočítat výřez mapy' })
  await question.waitFor()
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  expect(await reset.evaluate(button => button === document.activeElement)).toBe(true)
})

test('going back closes what lies on top, asks about what was typed, and only then leaves the page', async () => {
  const signedIn = await openPage(farm, { as: 'farmer', width: 390 })
  // nothing lies behind the first page of a program that was just opened
  const page = await openTab(farm, signedIn, '/')
  await page.waitForURL('/aktivity/')
  // Returns before the browser has gone anywhere, so what follows each step back has to be waited
  // for.
  const back = () => page.evaluate(() => history.back())
  const note = page.getByLabel('Poznámka')
  const question = page.getByRole('dialog', { name: 'Zahodit změny?' })
  const edit = async () => {
    await page.getByRole('listitem').getByRole('button', { name: 'Co s aktivitou' }).first().click()
    await page.getByText('Upravit', { exact: true }).click()
    await note.waitFor()
  }
  // what was given up leaves no step behind
  await edit()
  // Had this form left a step in the history, one of the steps back further down would be spent on
  // it.
  await page.getByRole('button', { name: 'Zrušit', exact: true }).click()
  await note.waitFor({ state: 'detached' })

  await edit()
  await note.fill('po dešti')
  await page.getByRole('combobox').first().click()
  const choices = page.getByRole('listbox')
  await choices.waitFor()
  // Three things lie on each other here: the choices, the form and the page. The first step back
  // closes the choices, the second asks about the note, the third takes the question away and
  // keeps the form, and the fourth asks again.
  await back()
  await choices.waitFor({ state: 'hidden' })
  await back()
  await question.waitFor()
  await back()
  await question.waitFor({ state: 'hidden' })
  expect(await note.inputValue()).toBe('po dešti')
  await back()
  await question.getByRole('button', { name: 'Zahodit změny' }).click()
  await note.waitFor({ state: 'detached' })

  const menu = page.getByRole('navigation', { name: 'Hlavní menu' })
  const fields = menu.getByRole('link', { name: 'Pole' })
  const openMenu = async () => {
    await page.getByRole('button', { name: 'Otevřít menu' }).click()
    // The link is in the document even while the menu is shut, so only its place tells: a left
    // edge of 0 or more is on the screen, a right edge of 0 or less is beyond it.
    await expect.poll(() => fields.evaluate(link => link.getBoundingClientRect().left)).toBeGreaterThanOrEqual(0)
  }
  await openMenu()
  await back()
  await expect.poll(() => fields.evaluate(link => link.getBoundingClientRect().right)).toBeLessThanOrEqual(0)
  expect(new URL(page.url()).pathname).toBe('/aktivity/')
  await openMenu()
  await fields.click()
  await page.waitForURL('/pole/')

  // the browser asks, too, before it closes with something typed in a window
  await page.getByRole('button', { name: 'Přidat', exact: true }).click()
  await page.getByText('Přidat pole', { exact: true }).click()
  const name = page.getByRole('textbox', { name: 'Název' })
  await name.fill('Za humny')
  // dispatchEvent gives false when a listener has called preventDefault, which is how a page asks
  // the browser to hold on.
  expect(await page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })))).toBe(false)
  await back()
  await question.getByRole('button', { name: 'Zahodit změny' }).click()
  await name.waitFor({ state: 'detached' })

  // One step to the activities and one more to the blank start of the tab: neither the menu nor
  // the forms and questions have left anything between.
  await back()
  await page.waitForURL('/aktivity/')
  await back()
  await page.waitForURL('about:blank')

  // also what is typed on a page, while only the first one lies behind it
  await page.goto('/nemovitosti')
  await page.getByRole('button', { name: 'Přidat nemovitost' }).click()
  await name.fill('Kravín')
  // The form has an address of its own, and a step back that was not confirmed must leave it as it
  // was.
  const form = page.url()
  await back()
  await question.waitFor()
  await back()
  await question.waitFor({ state: 'hidden' })
  expect([page.url(), await name.inputValue()]).toEqual([form, 'Kravín'])
  await back()
  await question.getByRole('button', { name: 'Zahodit změny' }).click()
  await page.waitForURL('/nemovitosti')
})

test('the keyboard reaches each entry of the menu, and goes on in the page that it opens', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/pole/' })
  const menu = page.getByRole('navigation', { name: 'Hlavní menu' })
  await menu.getByRole('link', { name: 'Pole' }).focus()
  for (const name of ['Mapa', 'Plodiny', 'Aktivity']) {
    await page.keyboard.press('Tab')
    expect(await menu.locator(':focus').textContent()).toBe(name)
  }
  await page.keyboard.press('Enter')
  await page.waitForURL('/aktivity/')
  // Had the focus stayed in the menu, the next Tab would go on there and not in the head of the
  // page.
  await page.locator('main :focus').waitFor()
  await page.keyboard.press('Tab')
  expect(await page.locator('main .page-head :focus').count()).toBe(1)
})

test('going back leads to the place in a list, and never into a form that was saved', async () => {
  const page = await openPage(farm, { as: 'farmer', width: 390, path: '/stroje/' })
  const machine = page.locator('.entry-open').last()
  await machine.scrollIntoViewIfNeeded()
  const place = await page.evaluate(() => scrollY)
  // Only a place far down proves anything; in a short list, a lost place could look the same as a
  // kept one.
  expect(place).toBeGreaterThan(800)
  await machine.click()
  await page.waitForURL(/uprava/)
  await page.evaluate(() => history.back())
  await expect.poll(() => page.evaluate(() => scrollY)).toBe(place)

  await page.goto('/muj-ucet/nastaveni/role')
  await page.locator('main').getByRole('link', { name: 'Přidat roli' }).click()
  await page.getByLabel('Název').fill('Brigádník')
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await page.waitForURL(/nastaveni\/role$/)
  // One step from the roles leads to the machines, so the history holds neither the saved form nor
  // the roles a second time.
  await page.evaluate(() => history.back())
  await page.waitForURL('/stroje/')
})

test('the cursor waits in the first box, and never leaves the one that somebody has gone on to', async () => {
  const page = await openPage(farm, { path: '/' })
  // Installed before the page loads, so that its timers obey runFor below.
  await page.clock.install()
  await page.goto('/prihlaseni')
  await page.locator('input[name=email]:focus').waitFor()
  await page.locator('input[type=password]').focus()
  // whoever still waits for the page to be seen has been told by then, and all timers have run
  await page.evaluate(
    () =>
      new Promise<void>(seen => {
        // A new observer reports once even if nothing moves, so the promise is sure to settle.
        const watch = new IntersectionObserver(() => {
          watch.disconnect()
          seen()
        })
        watch.observe(document.body)
      }),
  )
  await page.clock.runFor(1000)
  // A late jump back to the e-mail would leave no focused password box, and the count would be 0.
  expect(await page.locator('input[type=password]:focus').count()).toBe(1)
})
