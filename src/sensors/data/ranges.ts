/** From one moment to another in milliseconds, both included. */
export type Span = readonly [from: number, to: number]

/** What the spans don't cover of this one; they are in order and don't touch. */
export function missing(covered: readonly Span[], [from, to]: Span): Span[] {
  const gaps: Span[] = []
  let next = from
  for (const [start, end] of covered) {
    if (end < next || start > to) continue
    if (start > next) gaps.push([next, start - 1])
    next = Math.max(next, end + 1)
  }
  if (next <= to) gaps.push([next, to])
  return gaps
}

/** What of the spans lies after this moment, itself included. */
export const since = (time: number, spans: readonly Span[]): Span[] =>
  spans.filter(([, to]) => to >= time).map(([from, to]) => [Math.max(from, time), to])

/** All of it in order, joined where two meet. */
export function joined(spans: readonly Span[]): Span[] {
  const whole: [number, number][] = []
  for (const [from, to] of [...spans].sort(([one], [other]) => one - other)) {
    const last = whole.at(-1)
    if (last && from <= last[1] + 1) last[1] = Math.max(last[1], to)
    else whole.push([from, to])
  }
  return whole
}
