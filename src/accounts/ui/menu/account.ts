/** Another account of the same person, as this browser remembers it. */
export interface Account {
  _id: string
  name?: string
  email?: string
}
