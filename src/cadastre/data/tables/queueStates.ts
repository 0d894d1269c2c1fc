/** How far a request to the cadastral office has come. Nothing follows on the last two, nor on an error. */
export const QueueState = {
  ERROR: 0,
  READY: 1,
  PROCESSING: 2,
  WAITING_FOR_APPROVED: 3,
  APPROVED: 4,
  PROCESSING_APPROVED: 5,
  DONE: 6,
  CANCEL: 7,
} as const

/** Compared without regard to capitals. */
export const CuzkMessageLevel = { INFORMATION: 'informace', WARNING: 'varovani', ERROR: 'chyba' } as const
