import { type Ref, ref, watch } from 'vue'
import { language } from '../../../platform/data.ts'
import { readNumber, writeNumber } from '../../../core/data/numbers.ts'

export type NumberRule = (value: number | null) => true | string

/** The text in which somebody types a number. A field that was only passed through keeps its number with all decimals. */
export function useNumberText(
  value: Ref<number | null | undefined>,
  { decimals, hidesZero = false }: { decimals: () => number; hidesZero?: boolean },
) {
  const text = ref('')
  let edited = false
  let typedZero = false

  function show() {
    const isHidden = value.value === 0 && hidesZero && !typedZero
    text.value = typeof value.value !== 'number' || isHidden ? '' : writeNumber(value.value, decimals())
  }
  watch([value, decimals, language], show, { immediate: true })

  return {
    text,
    type(typed: string | null | undefined) {
      text.value = typed ?? ''
      edited = true
    },
    commit() {
      if (!edited) return
      edited = false
      const number = readNumber(text.value)
      typedZero = number === 0
      value.value = number
      show()
    },
    /** A rule judges the number, not how it is written. */
    judging: (rules: readonly NumberRule[] = []) =>
      rules.map(rule => () => rule(edited ? readNumber(text.value) : (value.value ?? null))),
  }
}
