import type { Page } from 'playwright-core'
import { type Farm, openPage } from '../help/farm.ts'
import { type Line, openLine } from '../help/line.ts'
import { isReady } from '../help/phone.ts'
import { type Entry, entries, type Kind, kinds, PLAN, type Typed } from './works.ts'

/** What both have to do with: the same works, what was typed in them, and chance. */
export interface Day {
  chance(): number
  /** What is written down on this day, or was there already. */
  works: Set<Kind>
  /** What nobody has begun yet. */
  left: Kind[]
  typed: Typed[]
  /** Step by step, for whoever looks for the fault. */
  told: string[]
}

/** Milliseconds in which a button may be gone that somebody was about to press, as a signal has come. */
const SOON = 1500
const pause = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds))

/** Somebody with a phone, who does one thing after another with whatever it shows. */
export class Person {
  readonly name: 'farmer' | 'driver'
  readonly page: Page
  private readonly line: Line
  private readonly day: Day
  private isCut = false
  /** The work whose form is open. */
  private kind: Kind | undefined

  private constructor(name: Person['name'], line: Line, page: Page, day: Day) {
    this.name = name
    this.line = line
    this.page = page
    this.day = day
  }

  /** With all screens and the latest works on his phone. */
  static async of(farm: Farm, name: Person['name'], day: Day): Promise<Person> {
    const line = await openLine({ ...farm, opensOffline: true })
    const page = await openPage(line.farm, { as: name, path: '/aktivity/', width: 390 })
    page.setDefaultTimeout(10_000)
    page.on('dialog', question => void question.accept().catch(() => undefined))
    await isReady(page)
    return new Person(name, line, page, day)
  }

  async leave(): Promise<void> {
    await this.page.context().close()
    this.line.cut()
  }

  /** Does one thing; false where there is nothing left to answer or to finish. */
  async act(): Promise<boolean> {
    const chance = this.day.chance()
    if (chance < 0.2) return this.turnSignal()
    if (chance < 0.26) return this.beginAnew()
    return (await this.goOn(false)) || this.turnTo(this.pick([...this.day.works]))
  }

  async finish(): Promise<boolean> {
    if (this.isCut) await this.turnSignal()
    return this.goOn(true)
  }

  private pick<T>(all: readonly T[]): T {
    return all[Math.floor(this.day.chance() * all.length)]!
  }
  private say(what: string): void {
    this.day.told.push(`${this.name}${this.isCut ? ' (no signal)' : ''}: ${what}`)
  }
  private button(name: string) {
    return this.page.getByRole('button', { name, exact: true }).last()
  }
  private press(name: string): Promise<boolean> {
    const pressed = this.button(name).click({ timeout: SOON })
    return pressed
      .then(() => pause(250))
      .then(
        () => true,
        () => false,
      )
  }
  private own(): Typed[] {
    return this.day.typed.filter(({ by, kind }) => by === this.name && kind === this.kind)
  }

  private async turnSignal(): Promise<true> {
    this.isCut = !this.isCut
    if (this.isCut) this.line.cut()
    else this.line.mend()
    this.say(this.isCut ? 'loses the signal' : 'has a signal again')
    await pause(this.isCut ? 100 : this.pick([0, 300, 2000, 5000]))
    return true
  }

  /** As a phone does it with whatever lies in the background. */
  private async beginAnew(): Promise<true> {
    await this.page.reload()
    await pause(700)
    this.say('the page begins anew')
    return true
  }

  /** A question is answered first, then a form is filled in and saved, then what was refused is looked at. */
  private async goOn(isEnding: boolean): Promise<boolean> {
    const offers = ['Zapsat i moji', 'Moje úprava', 'Odeslat později', 'Doplním později', 'Uložit aktivitu'] as const
    for (const offer of offers) if (await this.button(offer).isVisible()) return this.answer(offer, isEnding)
    const refused = this.page.getByRole('alert').filter({ hasText: /se neuložil/ })
    if (!(await refused.isVisible()) || (!isEnding && this.day.chance() < 0.7)) return false
    await refused
      .getByRole('button', { name: 'Zobrazit' })
      .click({ timeout: SOON })
      .catch(() => undefined)
    this.say(`looks at what was refused: ${(await refused.innerText()).replace(/\s+/g, ' ')}`)
    await refused.getByRole('button', { name: 'Otevřít a opravit' }).first().click({ timeout: SOON })
    await pause(700)
    return true
  }

  private async answer(
    offer: 'Zapsat i moji' | 'Moje úprava' | 'Odeslat později' | 'Doplním později' | 'Uložit aktivitu',
    isEnding: boolean,
  ): Promise<boolean> {
    /** What leaves it to the colleague. */
    const theirs = { 'Zapsat i moji': 'Nezapisovat', 'Moje úprava': 'Úprava kolegy' }
    if (offer === 'Zapsat i moji' || offer === 'Moje úprava') {
      const chosen = isEnding || this.day.chance() < 0.6 ? offer : theirs[offer]
      this.say(`answers "${chosen}"`)
      if (chosen !== offer) for (const each of this.own()) each.isGivenUp = true
      return (await this.press(chosen)) || true
    }
    if (offer !== 'Doplním později') this.kind = (await this.shown()) ?? this.kind
    const isBlank = offer === 'Doplním později' && !this.own().length
    if (isBlank || (!isEnding && this.day.chance() < 0.5)) return this.type(offer)
    const saving = offer === 'Doplním později' ? 'Hotovo' : offer
    this.say(`${this.kind}: "${saving}"`)
    // it may have gone by itself, as there is a signal by now
    if (await this.press(saving)) for (const each of this.own()) each.isSaved = true
    return true
  }

  /** What the form of a work says that it is. */
  private async shown(): Promise<Kind | undefined> {
    const type = this.page.locator('form .v-select').first()
    const text = (await type.isVisible()) ? await type.innerText() : ''
    return [...this.day.works].find(kind => text.includes(kind))
  }

  private async type(offer: string, entry?: Entry): Promise<boolean> {
    const there = Object.keys(entries).filter(label => offer !== 'Doplním později' || label !== 'Poznámka') as Entry[]
    entry ??= this.pick(there)
    const input = this.page.getByLabel(entry, { exact: true })
    if (!this.kind || !(await input.isVisible())) return true
    const isSaved = (await this.button('Odeslat později').isVisible()) && 'maybe'
    const value = entries[entry].next(10 + this.day.typed.length)
    await input.fill(value)
    await input.blur()
    this.say(`${this.kind}: types "${value}" as ${entry}`)
    this.day.typed.push({ by: this.name, kind: this.kind, entry, value, isSaved })
    return true
  }

  private async turnTo(kind: Kind): Promise<boolean> {
    const news = this.page.getByRole('button', { name: /^zobrazit \d/ })
    if (await news.isVisible()) await news.click({ timeout: SOON }).catch(() => undefined)
    const begun = this.day.chance() < 0.25 && this.day.left.shift()
    this.kind = begun || kind
    if (begun) {
      this.day.works.add(begun)
      this.say(`begins ${begun}`)
      await this.page.goto(`/aktivity/nova/${kinds[begun]}?view=form`)
      await this.page.getByLabel('Poznámka').waitFor()
      return this.type('', 'Poznámka')
    }
    const listed = this.page.locator('li[data-id]').filter({ hasText: kind }).first()
    const done = listed.getByRole('button', { name: 'Hotovo' })
    const isPlan = kind === PLAN && (await done.isVisible())
    const way = isPlan ? done : listed.locator('.entry-open, a').first()
    if (!(await way.isVisible())) return false
    this.say(`opens ${kind}`)
    await way.click()
    await (isPlan ? this.button('Doplním později') : this.page.getByLabel('Poznámka')).waitFor()
    return true
  }
}
