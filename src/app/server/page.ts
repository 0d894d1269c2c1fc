import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { FastifyInstance } from 'fastify'
import type { ViteDevServer } from 'vite'
import { type Page, settings } from '../../platform/server.ts'

const root = join(import.meta.dirname, '..', '..', '..')

/** What the page knows of the server from its first moment. */
function withSettings(html: string): string {
  const text = JSON.stringify(settings.public).replace(/[&"<>]/g, sign => `&#${sign.charCodeAt(0)};`)
  return html.replace('<!--settings-->', `<meta name="orvana-settings" content="${text}">`)
}

export function builtPage(): Page {
  const files = join(root, 'dist')
  const html = withSettings(readFileSync(join(files, 'index.html'), 'utf8'))
  return { files, html: () => html }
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
