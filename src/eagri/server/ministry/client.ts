import { download, settings, workApart } from '../../../platform/server.ts'
import { type PortalAccount, portalFailure } from '../portal/portal.ts'
import { type Element, readAnswer, Refusal } from './answers.ts'
import { envelopeOf, type Question } from './envelope.ts'

const PATH = '/ssl/nosso-app/EPO/WS/v2Online/vOKOsrv.ashx'
const patience = 60_000
/** Signs of an answer that are read within some milliseconds. */
const SHORT = 200_000

function ask(envelope: string, milliseconds: number): Promise<Response> {
  const host = settings.eagriHost
  // a refusal may come with any status
  return download((host.includes('://') ? host : `https://${host}`) + PATH, {
    method: 'POST',
    headers: { 'content-type': 'text/xml; charset=utf-8' },
    body: envelope,
    patience: milliseconds,
    // whole registers come in few parts
    megabytes: 150,
  })
}

/**
 * Asks one of the ministry's services. What it refuses fails with a `Refusal`, its silence with the portal's "general". All
 * that we ask is to be told something, so a question whose answer got lost is asked once more.
 */
export const askMinistry = (
  service: string,
  question: Question,
  account?: PortalAccount,
  milliseconds = patience,
): Promise<Element> =>
  askAndRead(
    async response => {
      const xml = await response.text()
      if (xml.length < SHORT) return readAnswer(xml)
      return workApart<typeof readAnswer>(new URL('./answers.ts', import.meta.url), 'readAnswer', xml)
    },
    service,
    question,
    account,
    milliseconds,
  )

/** The same for answers that are read in another way. */
export async function askAndRead<T>(
  read: (response: Response) => Promise<T>,
  service: string,
  question: Question,
  account: PortalAccount | undefined,
  milliseconds: number,
): Promise<T> {
  for (const isLast of [false, true])
    try {
      return await read(await ask(envelopeOf(service, question, account), milliseconds))
    } catch (error) {
      if (error instanceof Refusal) throw error
      if (isLast) console.error(`The ministry's service ${service} doesn't answer:`, String(error))
    }
  throw portalFailure('general')
}
