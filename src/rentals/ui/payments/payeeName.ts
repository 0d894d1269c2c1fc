import { t } from '../../../platform/data.ts'
import type { ListedPayment } from '../../data/payments.ts'
import { lendersText } from '../../data/rentals.ts'

/** Who is paid; the number of the lease while it has no lender. */
export const payeeName = ({ rental }: Pick<ListedPayment, 'rental'>): string =>
  (rental && lendersText(rental)) ||
  `${t('packages.ui-rentals.components.PaymentsList.contractNumber')}${rental?.contract_number ?? '-'}`
