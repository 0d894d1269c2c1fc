import type { RentalLender } from '../../data/rentals.ts'

/** "Jan Novák", "Statek Lhota s.r.o." */
export const lenderName = ({ name, company_name }: RentalLender): string =>
  [name, company_name].filter(Boolean).join(' ')
