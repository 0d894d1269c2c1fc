/** Where something goes, and what it is called there. */
export interface Target {
  name: string
  list: string
}
