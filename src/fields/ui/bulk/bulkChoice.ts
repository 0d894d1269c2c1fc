/** "0" leaves each field as it is. */
export interface BulkChoice {
  can_update: boolean | '0'
}
