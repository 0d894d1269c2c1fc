import { formatHectares } from '../../core/data/formatting.ts'
import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { type LandBelow, namesOfLand } from '../data/countedTwice.ts'

interface Question {
  title: string
  message: string
  buttonConfirmationText: string
  buttonCancelText?: string | undefined
}
const isConfirmed = ({ buttonCancelText: back, ...question }: Question): Promise<boolean> =>
  new Promise(resolve => {
    $dialog.ConfirmationDialog({
      props: { ...question, ...(back && { buttonCancelText: back }), persistent: true },
      on: { 'on-confirm': () => resolve(true), 'close-dialog': () => resolve(false) },
    })
  })

/** Whether land may count twice: where other fields have it, whoever brings another one there decides. */
export async function mayCountTwice(below: readonly LandBelow[], back?: string): Promise<boolean> {
  if (!below.length) return true
  return isConfirmed({
    title: t('map.below.title'),
    message: t('map.below.message', { fields: namesOfLand(below) }),
    buttonCancelText: back,
    buttonConfirmationText: t('map.below.save'),
  })
}

/** Whether land may leave the farm: a slip in the hectares looks the same. */
export async function mayBeGone(hectares: number): Promise<boolean> {
  if (!hectares) return true
  return isConfirmed({
    title: t('fields.blocks.gone.title', { hectares: formatHectares(hectares) }),
    message: t('fields.blocks.gone.message'),
    buttonCancelText: t('fields.blocks.gone.back'),
    buttonConfirmationText: t('map.below.save'),
  })
}
