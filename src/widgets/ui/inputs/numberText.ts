import { type Ref, ref, watch } from 'vue'
import { language, t } from '../../../platform/data.ts'
import { isNumberText, readNumber, round, writeNumber } from '../../../core/data/numbers.ts'
import { useTypeOver } from './typeOver.ts'

export type NumberRule = (value: number | null) => true | string

/**
 * The text in which somebody types a number. The number follows each keystroke, and the text is tidied once the field is
 * left. A field that was only passed through keeps its number with all decimals.
 *
 * What stands there gives way to the first digits: a tap puts the cursor behind 150 or before it, and 180 would make 150180.
 * With the next tap he gets between its digits.
 */
export function useNumberText(
  value: Ref<number | null | undefined>,
  {
    decimals,
    isMoney = () => false,
    hidesZero = false,
  }: { decimals: () => number; isMoney?: () => boolean; hidesZero?: boolean },
) {
  const text = ref('')
  let edited = false
  let typedZero = false

  function show() {
    const isHidden = value.value === 0 && hidesZero && !typedZero
    const least = isMoney() && !Number.isInteger(round(value.value ?? 0, 2)) ? 2 : 0
    text.value = typeof value.value !== 'number' || isHidden ? '' : writeNumber(value.value, decimals(), least)
  }
  const isReadable = () => !edited || !text.value.trim() || isNumberText(text.value)
  const written = (number: number | null | undefined) => writeNumber(number || 0, decimals())
  const { tapped, left } = useTypeOver(() => !edited)
  watch(
    [value, decimals, language],
    () => {
      // "3," means 3 already, and must stay as it is until the decimals are typed; who empties a field is about to type
      if (edited && (!text.value || written(value.value) === written(readNumber(text.value)))) return
      edited = false
      show()
    },
    { immediate: true },
  )

  return {
    text,
    type(typed: string | null | undefined) {
      text.value = typed ?? ''
      edited = true
      const number = readNumber(text.value)
      typedZero = number === 0
      value.value = number
    },
    /** Also by its label or its unit, which leave the cursor at an end of the number. */
    entered({ target }: FocusEvent) {
      if (target instanceof HTMLInputElement && !edited) target.select()
    },
    tapped,
    commit() {
      left()
      // what can't be read stays to be mended
      if (!edited || !isReadable()) return
      edited = false
      show()
    },
    /** A rule judges the number, not how it is written. */
    judging: (rules: readonly NumberRule[] = []) => [
      () => isReadable() || t('widgets.number.unreadable'),
      ...rules.map(rule => () => rule(edited ? readNumber(text.value) : (value.value ?? null))),
    ],
  }
}
