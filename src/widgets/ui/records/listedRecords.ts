import type { Asked, Following } from '../../../platform/browser.ts'

/** What a list of the settings shows: an answer of the server, or records that this device follows. */
export interface Records<Row> {
  readonly value: { items: readonly Row[]; totalItems?: number; serverItemsLength?: number } | undefined
  readonly state: Asked
  ask?: () => void
}

export const followed = <Row>(following: Pick<Following, 'ready' | 'refused'>, rows: () => readonly Row[]) => ({
  get value() {
    return { items: rows() }
  },
  get state() {
    const failure = following.refused()
    return { ready: following.ready(), ...(failure && { failure }) }
  },
})
