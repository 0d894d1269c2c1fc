/** Others subscribe to these names. */
export const onboardingMutationTypes = {
  SHOW_WELCOME_NO_FIELDS_DIALOGS: 'showWelcomeNoFieldsDialog',
  HIDE_WELCOME_NO_FIELDS_DIALOGS: 'hideWelcomeNoFieldsDialog',
  SHOW_GENERAL_INFO_DIALOG: 'showGeneralInfoDialog',
  HIDE_GENERAL_INFO_DIALOG: 'hideGeneralInfoDialog',
  SHOW_EAGRI_CREDENTIALS_DIALOG: 'showEagriCredentialsDialog',
  HIDE_EAGRI_CREDENTIALS_DIALOG: 'hideEagriCredentialsDialog',
  SHOW_EAGRI_UPDATE_PROGRESS_DIALOG: 'showEagriUpdateProgressDialog',
  HIDE_EAGRI_UPDATE_PROGRESS_DIALOG: 'hideEagriUpdateProgressDialog',
  SHOW_EAGRI_UPDATE_CONFIRM_DIALOG: 'showEagriUpdateConfirmDialog',
  HIDE_EAGRI_UPDATE_CONFIRM_DIALOG: 'hideEagriUpdateConfirmDialog',
} as const
