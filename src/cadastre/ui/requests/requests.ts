/*
 * Writes the prices of queued requests and tells which messages of the office are bad.
 */
import { crowns, number } from '../../../core/data/formatting.ts'
import type { QueuedItem } from '../../data/queue.ts'
import { CuzkMessageLevel } from '../../data/tables/queueStates.ts'

/** Nothing until the office has said it. */
export const priceOf = ({ data: { cena } }: QueuedItem, withUnit = true): string =>
  cena === undefined ? '' : withUnit ? crowns(cena) : number(cena)

const { ERROR, WARNING } = CuzkMessageLevel
/**
 * Levels are lowered first, so capitals make no difference.
 */
export const isBad = (level: string): boolean => ([ERROR, WARNING] as string[]).includes(level.toLowerCase())
