// How journeys work with a field on the map: where it lies on the screen, and how it is cut in two.
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { Field } from '../../src/fields/data/fields.ts'
import { Client } from '../../src/platform/testing/server/client.ts'
import { type Farm, people, type Person } from './farm.ts'

const patience = { timeout: 30_000, interval: 100 }
type Point = [x: number, y: number]

/** The fields that are valid now, as the server has them. */
export async function fieldsOf(farm: Farm, person: Person): Promise<Field[]> {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people[person], farm.password)
  const ids = await client.call<string[]>('Orvana_Fields_GetListWithBoundaries', new Date())
  const fields = await client.call<Field[]>('Orvana_Fields_GetByIds', ids, new Date())
  client.close()
  return fields
}

/** The map's pictures of the land come from nowhere. */
export async function withoutPictures(page: Page, farm: Farm): Promise<void> {
  const body = Buffer.from('R0lGODlhAQABAAD/ACwAAAAAAQABAAACADs=', 'base64')
  await page.route(
    url => url.origin !== farm.url,
    route => route.fulfill({ body, contentType: 'image/gif' }),
  )
}

async function middleOf(page: Page): Promise<Point> {
  const { x, y, width, height } = (await page.locator('#map').boundingBox())!
  return [x + width / 2, y + height / 2]
}

/** Here, or as close by as no pin covers the land: machines drive about, and may stand anywhere. */
export function besidePins(page: Page, [x, y]: Point): Promise<Point> {
  return page.evaluate(
    ([x, y]) => {
      const isFree = ([x, y]: Point) => !document.elementFromPoint(x, y)?.closest('.leaflet-marker-icon')
      const around = [0, 15, 30, 45, 60].flatMap((far): Point[] => [
        [x, y + far],
        [x, y - far],
        [x + far, y],
        [x - far, y],
      ])
      return around.find(isFree) ?? [x, y]
    },
    [x, y] as const,
  )
}

/** Finds the field in the list, which brings it to the middle of the map, and opens its window there. */
export async function openOnMap(page: Page, name: string) {
  await page.getByRole('button', { name: 'Hledání' }).click()
  await page.getByLabel('Hledat pole').fill(name)
  const window = page.getByRole('dialog', { name, exact: true })
  await expect
    .poll(async () => {
      await page.locator('.results').getByText(name, { exact: true }).click()
      await page.mouse.click(...(await besidePins(page, await middleOf(page))))
      // on a busy machine it shows a while after the click
      return window.waitFor({ timeout: 3000 }).then(
        () => true,
        // the map was still on its way: what was pressed instead covers the middle now
        () => page.keyboard.press('Escape').then(() => false),
      )
    }, patience)
    .toBe(true)
  return window
}

export async function editOutline(page: Page, name: string): Promise<void> {
  const window = await openOnMap(page, name)
  await window.getByRole('button', { name: 'Další' }).click()
  await window.getByRole('button', { name: 'Upravit hranici' }).click()
}

/** The corners of the edited field on the screen, once the map has come to rest. */
async function cornersOf(page: Page): Promise<Point[]> {
  const read = () =>
    page.locator('.orv-grip:not(.orv-grip-edge)').evaluateAll(grips =>
      grips.map((grip): Point => {
        const { x, y } = grip.getBoundingClientRect()
        return [x, y]
      }),
    )
  let shown: Point[] = []
  await expect
    .poll(async () => {
      const before = JSON.stringify(shown)
      shown = await read()
      return shown.length > 2 && JSON.stringify(shown) === before
    }, patience)
    .toBe(true)
  return shown
}

/** Draws a line across the middle of the edited field, and asks for two fields in its place. */
export async function cutInTwo(page: Page): Promise<void> {
  // the map turns to the field a moment after it was opened
  await page.waitForTimeout(300)
  const corners = await cornersOf(page)
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)]
  const height = (Math.min(...ys) + Math.max(...ys)) / 2
  const tools = page.getByRole('region', { name: 'Úprava hranice pole' })
  await tools.getByRole('button', { name: 'Rozdělit čárou' }).click()
  await page.mouse.click(Math.min(...xs) - 25, height)
  await page.mouse.click(Math.max(...xs) + 25, height)
  await tools.getByRole('button', { name: 'Rozdělit pole' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Rozdělit pole' }).click()
}
