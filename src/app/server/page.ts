import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { FastifyInstance } from 'fastify'
import type { ViteDevServer } from 'vite'
import { textTable } from '../../platform/data.ts'
import { type Page, settings } from '../../platform/server.ts'

const root = join(import.meta.dirname, '..', '..', '..')

const quoted = (text: string) => text.replace(/[&"<>]/g, sign => `&#${sign.charCodeAt(0)};`)

const farm = textTable('packages.ui-head.', ['ogTitle', 'ogDescription'])
const city = textTable('packages.ui-head-city.', ['ogTitle', 'ogDescription'])

/** What others see of a link to the program. */
function card(): Record<string, string> {
  const text = settings.public.instance === 'city' ? city : farm
  return {
    site_name: 'Orvana',
    type: 'website',
    image: `${settings.rootUrl}/favicons/icon-512x512.png`,
    url: settings.rootUrl,
    title: text('ogTitle'),
    description: text('ogDescription'),
  }
}

/** What the page and its readers know from the first moment. */
function withSettings(html: string): string {
  const shared = Object.entries(card()).map(([name, text]) => `<meta property="og:${name}" content="${quoted(text)}">`)
  const told = `<meta name="orvana-settings" content="${quoted(JSON.stringify(settings.public))}">`
  return html.replace('<!--settings-->', () => [...shared, told].join('\n    '))
}

export function builtPage(): Page {
  const files = join(root, 'dist')
  const html = withSettings(readFileSync(join(files, 'index.html'), 'utf8'))
  // whoever is signed in needs more of the program at once, and the build has said what
  const [forFarm, forVisitors] = ['in', 'out'].map(who =>
    html.replace(new RegExp(`<!--signed-${who} (.*?)-->`, 'g'), '$1'),
  )
  return { files, html: (_, isSignedIn) => (isSignedIn ? forFarm! : forVisitors!) }
}

/** The page as it is being worked on. */
export async function livePage(): Promise<Page> {
  const { createServer } = await import('vite')
  let vite: ViteDevServer
  return {
    html: async () =>
      vite.transformIndexHtml(
        '/index.html',
        withSettings(readFileSync(join(root, 'src', 'app', 'index.html'), 'utf8')),
      ),
    async attach(server: FastifyInstance) {
      vite = await createServer({
        configFile: join(root, 'vite.config.ts'),
        // two that share what was prepared take it from each other, and pages come up blank
        cacheDir: join(root, 'node_modules', '.vite', `page-${settings.port}`),
        appType: 'custom',
        server: { middlewareMode: true, ws: { server: server.server } },
      })
      server.addHook('onRequest', (request, reply, next) => {
        // pages come from here, everything else that was not taken so far from the builder
        if (request.is404 !== true || request.headers.accept?.includes('text/html')) return next()
        vite.middlewares(request.raw, reply.raw, next)
      })
      server.addHook('onClose', () => vite.close())
    },
  }
}
