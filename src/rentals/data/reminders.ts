import { as, list, method, record, t, text, textTable, whole } from '../../platform/data.ts'

export const TEMPLATES = {
  DEFAULT: 'default',
  BEFORE_END: 'landRegistryBeforeRentalExp',
  ENDED: 'landRegistryRentalExpired',
  BEFORE_PAYMENT: 'landRegistryBeforeRentalPayment',
  BEFORE_CANCEL: 'landRegistryBeforeRentalCancel',
} as const

const label = textTable('packages.ui-rentals.components.RentalForm.templates.', [
  'default',
  'landRegistryBeforeRentalExp',
  'landRegistryRentalExpired',
  'landRegistryBeforeRentalPayment',
  'landRegistryBeforeRentalCancel',
])
/** For which occasions a lease has words. */
export const rentalTemplates = () => Object.values(TEMPLATES).map(value => ({ value, text: label(value) }))

const days = () => whole().min(0).max(3650).optional()

export const RentalRemindersApi = {
  /**
   * Reminds of leases so many days before they end, are paid, and before a notice runs out, in place of what reminded of
   * these before; without days nothing does any more. Gives how many reminders were set.
   */
  setReminders: method('Orvana_Rentals_SetReminders', {
    args: [
      record({
        ids: list(text()).max(5000),
        days: record({ expiration: days(), payment: days(), cancel: days() }).optional(),
      }),
    ],
    may: 'real_estate.edit',
    on: 'server',
    gives: as<number>(),
  }),
}

export const reminderName = {
  [TEMPLATES.BEFORE_END]: () => t('packages.ui-rentals.components.RentalsBulkEditDialog.daysBeforeExpirationName'),
  [TEMPLATES.BEFORE_PAYMENT]: () => t('packages.ui-rentals.components.RentalsBulkEditDialog.daysBeforePaymentName'),
  [TEMPLATES.BEFORE_CANCEL]: () => t('packages.ui-rentals.components.RentalsBulkEditDialog.daysBeforeCancelName'),
}
