/*
 * Decides what counts as unfilled, looking down through lists and records, and drops blank rows
 * from lists at each depth.
 */
import type { Values } from './paths.ts'

const isRecord = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)

/**
 * 0 and false count as filled in, while [] and {} are blank because `every` holds for no members.
 */
export function isBlank(value: unknown): boolean {
  if (value === undefined || value === null || value === '') return true
  if (Array.isArray(value)) return value.every(isBlank)
  return isRecord(value) && Object.values(value).every(isBlank)
}

/** Rows that were offered and never filled in are nobody's data. */
export function withoutBlankRows(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter(row => !isBlank(row)).map(withoutBlankRows)
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withoutBlankRows(member)]))
}
