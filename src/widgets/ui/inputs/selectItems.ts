export interface SelectItem {
  value: string
  label: string
  /** Any text, such as the name of the attribute. */
  disabled?: string | boolean
}

export const itemsOf = (options: readonly SelectItem[] = []) =>
  options.map(({ value, label, disabled }) => ({ value, title: label, props: { disabled: !!disabled } }))
