import type { Area } from '../../../platform/browser.ts'

/** The farm's way to the land registry, as templates of every area name its parts. */
export const registryComponents: Area['components'] = {
  AppLogsPage: () => import('./AppLogsPage.vue'),
  CompaniesCRUDTable: () => import('./CompaniesCRUDTable.vue'),
  CompaniesManagementPanel: () => import('./CompaniesManagementPanel.vue'),
  EagriCredentialsDialog: () => import('./EagriCredentialsDialog.vue'),
  EagriCredentialsStepper: () => import('./EagriCredentialsStepper.vue'),
  EagriSettings: () => import('./EagriSettings.vue'),
  EagriUpdateProgressDialog: () => import('./EagriUpdateProgressDialog.vue'),
  NaviInstaller: () => import('./NaviInstaller.vue'),
  OnboardingDialogs: () => import('./OnboardingDialogs.vue'),
}
