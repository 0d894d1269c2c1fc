import { currentCaller, Failure, t } from '../../platform/data.ts'
import { answer, download, service, settings, shareOfService } from '../../platform/server.ts'
import { dayOf, writeDate } from '../data/dates.ts'
import { companyNumber, getGovData, type GovData } from '../data/companyLookup.ts'
import { sampleFirms } from './sampleFirms.ts'

/** A firm as the business register gives it; any part of the address may be missing. */
export interface Firm {
  ico: string
  obchodniJmeno?: string
  /** Only of those who pay VAT. */
  dic?: string
  /** Day on which it ended. */
  datumZaniku?: string
  sidlo?: {
    textovaAdresa?: string
    nazevUlice?: string
    cisloDomovni?: number
    cisloOrientacni?: number
    cisloOrientacniPismeno?: string
    nazevCastiObce?: string
    nazevObce?: string
    psc?: number
  }
}
/** Settings call it connected as long as it answers. */
let isSilent = false
type BusinessRegister = (number: string) => Promise<Firm | undefined>

const PATIENCE = 5_000
const DAY = 86_400_000
const mostKept = 5000
/** The register shuts out whoever asks it more than some hundred times a minute. */
const mayAsk = shareOfService({ atOnce: 200, inDay: 1000 })
const kept = new Map<string, { at: number; firm: Firm | undefined }>()

const registerAt =
  (address: string): BusinessRegister =>
  async number => {
    const known = kept.get(number)
    if (known && Date.now() - known.at < DAY) return known.firm
    if (!mayAsk()) throw new Failure(429, 'common.tooManyTries')
    const response = await download(`${address}/ekonomicke-subjekty/${number}`, {
      headers: { accept: 'application/json' },
      patience: PATIENCE,
    })
    const said = (await response.json()) as Firm & { kod?: string }
    // any server in between may say 404, too
    if (!response.ok && !(response.status === 404 && said.kod)) throw new Error(`HTTP ${response.status}`)
    const firm = response.ok ? said : undefined
    if (firm && firm.ico !== number) throw new Error('The answer is not about the firm that was asked for')
    if (kept.size >= mostKept) kept.delete(kept.keys().next().value!)
    kept.set(number, { at: Date.now(), firm })
    return firm
  }

const businessRegister = service<BusinessRegister>('businessRegister', {
  title: 'core.businessRegister',
  real: () => registerAt(settings.aresUrl),
  sample: async number => sampleFirms.find(({ ico }) => ico === number),
  lacks: 'common.businessRegisterDown',
  lacksNow: () => (isSilent ? 'common.businessRegisterDown' : undefined),
})

function govData({ obchodniJmeno = '', dic = '', sidlo = {} }: Firm): GovData {
  const { nazevObce: city = '', nazevCastiObce, nazevUlice, textovaAdresa, psc } = sidlo
  const postal_code = psc ? String(psc).padStart(5, '0') : ''
  const orientation = `${sidlo.cisloOrientacni ?? ''}${sidlo.cisloOrientacniPismeno ?? ''}`
  const number = [sidlo.cisloDomovni, orientation].filter(Boolean).join('/')
  // villages have no streets
  const street = `${nazevUlice ?? nazevCastiObce ?? city} ${number}`.trim()
  const formatted = city ? [street, `${postal_code} ${city}`.trim()] : textovaAdresa ? [textovaAdresa] : []
  return {
    data: { name: obchodniJmeno, address: { ruian: { formatted, data: { city, postal_code } } } },
    vat: { data: { dic } },
  }
}

answer(getGovData, async typed => {
  const number = companyNumber(typed)
  if (!number) return undefined
  const register = businessRegister()
  currentCaller().unblock()
  const firm = await register(number).catch((error: unknown) => {
    if (error instanceof Failure) throw error
    isSilent = true
    // that the register does not answer is neither our fault nor the caller's, and he is told so
    console.warn('The business register:', error)
    throw new Failure(503, 'common.businessRegisterDown')
  })
  isSilent = false
  if (firm?.datumZaniku && dayOf(firm.datumZaniku) <= dayOf(new Date())) {
    const day = writeDate(firm.datumZaniku, 'd. M. yyyy')
    throw new Failure(410, t('core.businessRegister.ended', { name: firm.obchodniJmeno ?? number, day }))
  }
  return firm && govData(firm)
})
