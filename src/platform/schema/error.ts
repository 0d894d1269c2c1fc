export interface Detail {
  /** Dotted path of the value at fault; empty for the value itself. */
  name: string
  /** Name of the broken rule, such as 'required'. */
  type: string
  /** What the user is told, in his language. */
  message: string
}

export class SchemaError extends Error {
  readonly error = 'validation-error'
  readonly reason: string
  readonly details: Detail[]

  constructor(details: Detail[]) {
    const reason = details[0]?.message ?? ''
    super(reason)
    this.name = 'SchemaError'
    this.reason = reason
    this.details = details
  }
}
