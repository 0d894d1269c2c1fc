import { language } from '../../platform/data.ts'

/** Czech counts none, one, a few (2,5 among them) and many. */
const czech = (n: number) => (n === 0 ? 0 : n === 1 ? 1 : n >= 2 && n <= 4 ? 2 : 3)
const others = (n: number) => (n === 0 ? 0 : n === 1 ? 1 : 2)

/** The form of a text such as "parcel|parcela|parcely|parcel" that fits the count. */
export function getTranslationPlural(text: string, count: number): string {
  const form = language().startsWith('cs') ? czech(count) : others(count)
  return text.split('|')[form] ?? text
}
