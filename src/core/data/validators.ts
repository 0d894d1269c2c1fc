import { Patterns, t } from '../../platform/data.ts'

type Rule = (value: string | null | undefined) => true | string

/** Rules for inputs that check what is typed. */
export const OrvValidators = {
  /** In spite of the name an empty input passes. */
  emailRequired: [
    value =>
      !value ||
      Patterns.emailWithTLD.test(value) ||
      t('packages.ui-users.components.FormNotificationSettings.rules.invalidEmail'),
  ] as readonly Rule[],
}
