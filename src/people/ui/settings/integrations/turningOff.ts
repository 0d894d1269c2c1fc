import { ref, watch } from 'vue'
import { t } from '../../../../platform/data.ts'
import { $dialog } from '../../../../shell/offers.ts'

export const switchLabel = (isOn: boolean): string =>
  isOn ? t('packages.ui-users.components.IntegrationCard.labels.enabled') : t('people.integrations.off')

/**
 * The switch of a connected system, which shows what was touched until it is decided: whoever turns it off is asked first,
 * since what the system was told is gone then.
 */
export function useSystemSwitch(name: string, isConnected: () => boolean) {
  const isOn = ref(isConnected())
  const showStored = () => void (isOn.value = isConnected())
  watch(isConnected, showStored)

  /** `message` says what is lost. */
  function askToTurnOff(message: string, confirmCallback: () => Promise<void>) {
    isOn.value = false
    $dialog.ConfirmationDialog({
      props: {
        title: t('people.integrations.disconnect', { name }),
        message,
        buttonConfirmationText: t('common.buttons.turnOff'),
        confirmCallback,
      },
      on: { close: showStored },
    })
  }
  return { isOn, showStored, askToTurnOff }
}
