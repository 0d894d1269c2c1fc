import { isSample } from '../../platform/browser.ts'
import { publicSettings, t } from '../../platform/data.ts'

/** Stands first wherever money is asked for: the sample's is none. */
export const sampleNote = (): string => (isSample('cadastre') ? `${t('cadastre.sample.note')}\n` : '')

/** What somebody agrees to before extracts are bought without a question, with the way to their prices. */
export function consent(text: string): string {
  const { cadastrePricesUrl: url } = publicSettings
  const name = t('cadastre.priceList')
  return sampleNote() + t(text, { prices: url ? `<a href="${url}">${name}</a>` : name })
}
