import { publicSettings, t } from '../../platform/data.ts'

/** What somebody agrees to before extracts are bought without a question, with the way to their prices. */
export function consent(text: string): string {
  const { cadastrePricesUrl: url } = publicSettings
  const name = t('cadastre.priceList')
  return t(text, { prices: url ? `<a href="${url}">${name}</a>` : name })
}
