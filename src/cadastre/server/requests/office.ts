import type { FoundParcel, PriceInfo } from '../../data/ordersApi.ts'
import type { Delivered } from '../../data/queue.ts'

/** An extract, by what its subject is called in the cadastre. */
export type Wanted =
  | { extract: 'plat_detail'; cuzkId: string }
  | { extract: 'property_sheet'; cuzkId: string }
  | { extract: 'property_sheet'; cadastralAreaCode: string; number: string }

export interface OfficeAccount {
  username?: string | undefined
  password?: string | undefined
}

export interface Prepared {
  reportId: string
  price: number
  /** What it is about, by its id in the cadastre. */
  cuzkId: string
}

/**
 * The cadastral office. A real connection takes the place of the sample with `useOffice`. A `Failure` is the office's last
 * word; after any other error the same is asked again.
 */
export interface CadastralOffice {
  prices: PriceInfo
  /** Prepares an extract, which costs nothing yet. Asked again in the name of one request, it gives the same report. */
  prepare(account: OfficeAccount, wanted: Wanted, requestId: string): Promise<Prepared>
  /** Hands a report over. It is paid for at the first time, and costs nothing at the next. */
  fetch(account: OfficeAccount, reportId: string): Promise<Delivered>
  findParcels(asked: ParcelAsked): Promise<FoundParcel[]>
}
export type ParcelAsked = { cuzkId: string } | { cadastralAreaCode: string; stem: string; part?: string }

let office: CadastralOffice | undefined
export const useOffice = (connection: CadastralOffice): void => void (office = connection)

export function theOffice(): CadastralOffice {
  if (!office) throw new Error('No cadastral office is connected')
  return office
}
