/*
 * Lists the fields of a tax return under taxpayer, author and signatory, with the headings looked
 * up on each call; only the first of the taxpayer's fields depend on the kind of person.
 */
import { t } from '../../../platform/data.ts'
import type { TaxReturn } from '../../data/taxes.ts'

/**
 * With the period and the totals left out, naming one of them below is a compile error.
 */
type Name = Exclude<keyof TaxReturn, 'taxPeriod' | 'totalLandTax' | 'totalUnitTax' | 'totalTax'>

/** What the return says of people, in its order. Firms and persons are asked for different things. */
export function headParts(personType: string | undefined): { title: string; fields: Name[] }[] {
  // P stands for a firm; any other value, undefined included, gets the five fields of a person.
  const who: Name[] = personType === 'P' ? ['companyName'] : ['degree', 'firstName', 'lastName', 'birthName', 'pin']
  return [
    {
      title: t('rentals.tax.taxpayer'),
      fields: [
        ...who,
        'cid',
        'vat',
        'street',
        'streetNumber',
        'orientationNumber',
        'phone',
        'email',
        'dataBox',
        'bankAccountNumberPrefix',
        'bankAccountNumber',
        'bankCode',
      ],
    },
    { title: t('rentals.tax.author'), fields: ['authorFirstName', 'authorLastName', 'authorPhone', 'authorEmail'] },
    {
      title: t('rentals.tax.signatory'),
      fields: [
        'signatoryFirstName',
        'signatoryLastName',
        'signatoryBirthday',
        'signatoryCompany',
        'signatoryCompanyCid',
      ],
    },
  ]
}
