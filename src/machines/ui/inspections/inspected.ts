/** What has a date of its next inspection: a machine or an implement. */
export interface Inspected {
  _id: string
  inspection_due_date?: Date | string | null | undefined
  deleted?: boolean | undefined
}
