import { failureText } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'
import { $dialog } from '../../../shell/offers.ts'
import { feedback } from '../../../widgets/offers.ts'
import { RoleTemplatesApi } from '../../data/roleTemplates.ts'

interface Saved {
  _id: string
  name: string
  behind: number
}

/** A template gives its rights in one step, so those who got them before it was changed would keep the former ones. */
export function offerToAll({ _id, name, behind }: Saved): void {
  if (!behind) return
  $dialog.ConfirmationDialog({
    props: {
      title: t('people.roles.giveToAll', { count: behind }),
      message: t('people.roles.giveToAllHelp', { name }),
      buttonCancelText: t('people.roles.giveToNone'),
      buttonConfirmationText: t('people.roles.giveNow'),
      async confirmCallback() {
        try {
          await RoleTemplatesApi.applyToAll.call({ _id })
        } catch (failure) {
          feedback(failureText(failure), 5000)
          throw failure
        }
        feedback('packages.ui-machines.components.CompanyUserRolesTab.toasts.saved', 5000)
      },
    },
  })
}
