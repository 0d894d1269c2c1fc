// The builders' page of all widgets, shown at the farm's own address, so that it speaks with the farm's server.
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { root, tool } from '../../scripts/tools.ts'
import { Client } from '../../src/platform/testing/server/client.ts'
import { emptyPage, type Farm, people, type Person } from './farm.ts'

const BASE = '/widgets/'
const types: Record<string, string> = {
  html: 'text/html',
  js: 'text/javascript',
  mjs: 'text/javascript',
  css: 'text/css',
}

export async function startWidgets(farm: Farm) {
  const folder = join(farm.folder, 'widgets')
  const config = join(root, 'src', 'widgets', 'page', 'vite.config.ts')
  const options = ['--config', config, '--base', BASE, '--outDir', folder, '--logLevel', 'error']
  const { code, output } = await tool('widgets', 'vite/bin/vite.js', ['build', '--bypass-lock', ...options])
  if (code !== 0) throw new Error(output)

  /** A program of this person's own, without the screens and what they hold back. */
  async function connect(person: Person) {
    const client = await Client.connect(Number(new URL(farm.url).port))
    await client.signIn(people[person], farm.password)
    return client
  }

  /** One entry of the page, or all of them, as this person or as nobody. */
  async function openWidgets(entry = '', { as, width }: { as?: Person; width?: number } = {}) {
    const page = await emptyPage(farm, { width })
    // files that come from no server count as a stranger's, who may not speak with this machine
    await page.context().grantPermissions(['local-network-access'])
    await page.route(`**${BASE}**`, route => {
      const path = new URL(route.request().url()).pathname.slice(BASE.length) || 'index.html'
      const file = join(folder, path)
      if (!existsSync(file)) return route.fulfill({ status: 404 })
      return route.fulfill({ body: readFileSync(file), contentType: types[path.split('.').at(-1)!] })
    })
    if (as) {
      const client = await connect(as)
      client.close()
      await page.addInitScript(token => localStorage.setItem('orvana.token', token), String(client.token))
    }
    await page.goto(`${BASE}#${entry}`)
    return page
  }
  return { connect, openWidgets }
}

/** What would keep somebody from using the page: too little contrast, fields without a name and the like. */
export async function findSerious(page: Page): Promise<string[]> {
  // the program runs no script but its own, so this one can't come as a tag
  await page.evaluate(readFileSync(join(root, 'node_modules', 'axe-core', 'axe.min.js'), 'utf8'))
  return page.evaluate(async () => {
    // what is still fading in has little contrast yet; what turns without end never stands
    const moving = document.getAnimations().filter(each => each.effect?.getTiming().iterations !== Infinity)
    await Promise.allSettled(moving.map(each => each.finished))
    const { violations } = await (window as unknown as { axe: typeof import('axe-core') }).axe.run()
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
  })
}
