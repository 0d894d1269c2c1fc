/** What the fields that open a picker share. */
export interface PickerLook {
  outlined?: boolean
  filled?: boolean
  /** Any CSS width. */
  textFieldWidth?: string | number
  inputClass?: string
  /** Before the field, at its start, at its end, behind it. Each of them opens the picker. */
  prependIcon?: string
  prependInnerIcon?: string
  appendIcon?: string
  appendOuterIcon?: string
}

export const cssWidth = (width: string | number | undefined): string | undefined =>
  typeof width === 'number' || /^\d+$/.test(width ?? '') ? `${width}px` : width
