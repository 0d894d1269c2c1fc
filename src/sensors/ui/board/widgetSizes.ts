import type { WidgetState } from '../../data/viewSettings.ts'
import type { WidgetKind } from '../widgets/index.ts'

/** What a widget shows. */
export interface Content extends Omit<WidgetState, 'type' | 'pos' | 'size'> {
  type: WidgetKind
}
export type Places = Pick<WidgetState, 'pos' | 'size'>
export type PlacedWidget = Content & Places

/** Columns and rows that a widget asks for, and the fewest in which it can still be read. */
export const rooms: Record<WidgetKind, { w: number; h: number; minW: number; minH: number }> = {
  SensorStatusWidget: { w: 9, h: 4, minW: 5, minH: 3 },
  SensorHistoryWidget: { w: 5, h: 4, minW: 4, minH: 2 },
  SensorSuggestionWidget: { w: 6, h: 4, minW: 5, minH: 2 },
  SensorLastRecordWidget: { w: 4, h: 3, minW: 3, minH: 2 },
  SensorGraphWidget: { w: 10, h: 7, minW: 6, minH: 5 },
  SensorTableWidget: { w: 20, h: 14, minW: 7, minH: 4 },
  SensorPredictionWidget: { w: 10, h: 8, minW: 6, minH: 5 },
}

/** The height of a row in rem: what people read doesn't shrink with the window. */
export const ROW = 3

/** Pixels that a column may take. */
const [NARROW, WIDE] = [40, 60]
const USUAL = 20

/** One layout serves all windows of about this width: one that is stored, if it fits. */
export function columnsFor(width: number, stored: readonly number[]): number {
  const fits = (columns: number) => width / columns >= NARROW && width / columns < WIDE
  const known = [...stored, USUAL].sort((one, other) => one - other).find(fits)
  if (known) return known
  const count = Math.max(1, Math.floor(width / 50))
  return count + (count % 2)
}

function packed<T extends Content>(group: readonly T[], columns: number): T[][] {
  const rows: T[][] = []
  let room = 0
  for (const widget of group) {
    const { w } = rooms[widget.type]
    if (w > room) {
      rows.push([])
      room = columns
    }
    rows.at(-1)!.push(widget)
    room -= w
  }
  return rows
}

/** As few rows as can be, all about equally full. */
function rowsOf<T extends Content>(group: readonly T[], columns: number): T[][] {
  const fewest = packed(group, columns)
  for (let narrower = 1; narrower < columns; narrower++) {
    const rows = packed(group, narrower)
    if (rows.length === fewest.length) return rows
  }
  return fewest
}

/** Each group below the last one. Rows reach both edges, so nothing slides up into a gap. */
export function arranged(groups: readonly (readonly Content[])[], columns: number, top = 0): PlacedWidget[] {
  let y = top
  return groups
    .flatMap(group => rowsOf(group, columns))
    .flatMap(row => {
      const asked = row.reduce((sum, { type }) => sum + rooms[type].w, 0)
      const height = Math.max(...row.map(({ type }) => rooms[type].h))
      let passed = 0
      const edge = () => Math.round((passed / asked) * columns)
      const placed = row.map(widget => {
        const x = edge()
        passed += rooms[widget.type].w
        return { ...widget, pos: { x, y }, size: { x: edge() - x, y: height } }
      })
      y += height
      return placed
    })
}

/** What stands below all others. */
export const bottomOf = (widgets: readonly Places[]): number =>
  Math.max(0, ...widgets.map(({ pos, size }) => pos.y + size.y))

const overlap = (one: Places, other: Places) =>
  one.pos.x < other.pos.x + other.size.x &&
  other.pos.x < one.pos.x + one.size.x &&
  one.pos.y < other.pos.y + other.size.y &&
  other.pos.y < one.pos.y + one.size.y

/** In the first gap that has room for it, else below all others. */
export function fitted(widget: Content, others: readonly Places[], columns: number): PlacedWidget {
  const { w, h } = rooms[widget.type]
  const size = { x: Math.min(w, columns), y: h }
  const bottom = bottomOf(others)
  for (let y = 0; y < bottom; y++) {
    for (let x = 0; x <= columns - size.x; x++) {
      const placed = { ...widget, pos: { x, y }, size }
      if (!others.some(other => overlap(placed, other))) return placed
    }
  }
  return { ...widget, pos: { x: 0, y: bottom }, size }
}

/** As it is read: row by row, from the left. */
export const inOrder = <T extends Places>(widgets: readonly T[]): T[] =>
  [...widgets].sort((one, other) => one.pos.y - other.pos.y || one.pos.x - other.pos.x)

/** Neighbours of one kind stay together. */
export function byKind<T extends Content>(widgets: readonly T[]): T[][] {
  const groups: T[][] = []
  for (const widget of widgets) {
    const last = groups.at(-1)
    if (last?.[0]?.type === widget.type) last.push(widget)
    else groups.push([widget])
  }
  return groups
}
