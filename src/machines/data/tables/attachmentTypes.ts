/** Papers that belong to a machine. */
export const attachmentTypes = {
  SMALL_TECHNICAL_CARD: 'small-technical-card',
  LARGE_TECHNICAL_CARD: 'large-technical-card',
  GREEN_CARD: 'green-card',
  PURCHASE_CONTRACT: 'purchase-contract',
  LEASING_CONTRACT: 'leasing-contract',
  CUSTOM: 'custom',
} as const
