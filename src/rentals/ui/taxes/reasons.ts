import { t } from '../../../platform/data.ts'
import type { LiberationReason } from '../../data/taxes.ts'

/** Reasons that free land from the tax, or buildings, with the section that says so. */
export const reasonsOf = (what: 'land' | 'buildings', reasons: readonly LiberationReason[]) =>
  reasons
    .filter(({ item }) => item.k_dnedane === '3' || item.k_dnedane === (what === 'land' ? '1' : '2'))
    .map(({ code, item: { text50, paragraf, pism_par, rozd_pism } }) => ({
      value: code,
      title: pism_par
        ? t('rentals.tax.reason', { text50, paragraf, letter: [`${pism_par})`, rozd_pism].filter(Boolean).join(' ') })
        : t('rentals.tax.reasonOfSection', { text50, paragraf }),
    }))
