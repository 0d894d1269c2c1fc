import type { FoundParcel } from '../../data/ordersApi.ts'
import type { Delivered } from '../../data/queue.ts'

/** An extract, by what its subject is called in the cadastre. */
export type Wanted =
  | { extract: 'plat_detail'; cuzkId: string }
  | { extract: 'property_sheet'; cuzkId: string }
  | { extract: 'property_sheet'; cadastralAreaCode: string; number: string }

export interface OfficeAccount {
  username?: string | undefined
  password?: string | undefined
  /** Another one each time that somebody enters the password, be it the same. */
  entered?: string | undefined
}

export interface Prepared {
  reportId: string
  /** Kč, as the office will charge them. */
  price: number
  /** What it is about, by its id in the cadastre; of a sheet that was asked for by its number that comes with the sheet. */
  cuzkId?: string | undefined
}

/**
 * The cadastral office. A `Failure` is its last word, but for one with the code `LATER`: after that, and after any other error,
 * the same is asked again.
 */
export interface CadastralOffice {
  /** Prepares an extract, which costs nothing yet. Asked again in the name of one request, it gives the same report. */
  prepare(account: OfficeAccount, wanted: Wanted, requestId: string): Promise<Prepared>
  /** Hands a report over. It is paid for at the first time, and costs nothing at the next. */
  fetch(account: OfficeAccount, reportId: string): Promise<Delivered>
  findParcels(account: OfficeAccount, asked: ParcelAsked): Promise<FoundParcel[]>
}
export type ParcelAsked = { cuzkId: string } | { cadastralAreaCode: string; stem: string; part?: string }
export const LATER = 503
/** The account is refused; it may be mended. */
export const WRONG_ACCOUNT = 401
/** The account is let in, and may not buy. */
export const MAY_NOT_BUY = 402
