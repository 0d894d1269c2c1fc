import { user } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'

/** Two have changed the same, maybe one person in two windows: the question, and the names of both answers. */
export interface WhoseHolds {
  question: string
  mine: string
  theirs: string
}

export function whoseHolds(who: string | undefined, fields: string): WhoseHolds {
  const colleague = who === user()?.profile?.name ? undefined : who
  return {
    question: colleague
      ? t('widgets.form.changedMeanwhile', { who: colleague, fields })
      : t('widgets.form.changedSince', { fields }),
    mine: t('widgets.form.keepMine'),
    theirs: colleague ? t('widgets.form.takeTheirs') : t('widgets.form.takeStored'),
  }
}
