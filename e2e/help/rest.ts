/**
 * Runs in each page ahead of the program. A page that nobody touches falls quiet: it asks the same thing a few times at
 * most, and draws or reckons no longer than a movement lasts. One whose answers change its own questions calls the server
 * for ever, and hangs where the device answers at once. What counts is how much is done between two touches, never how
 * long that takes.
 */
export function complainOfRestlessness(): void {
  const MOST_TIMES_ASKED = 50
  const MOST_TURNS = 2000
  const asked = new Map<string, number>()
  let turns = 0
  for (const touch of ['pointerdown', 'keydown', 'input'])
    addEventListener(touch, () => (asked.clear(), (turns = 0)), { capture: true })

  function ask(question: string): void {
    const times = (asked.get(question) ?? 0) + 1
    asked.set(question, times)
    if (times <= MOST_TIMES_ASKED) return
    const complaint = `Nobody touches the page, and it asks for the ${times}th time: ${question}`
    console.error(complaint)
    // whatever goes round without a pause would go on for ever
    throw new Error(complaint)
  }
  // a question is written down as a message first, with a signal or without one
  const write = JSON.stringify
  JSON.stringify = (value: unknown, ...how: []) => {
    const { msg, method, name, params } = (value ?? {}) as Record<string, unknown>
    // the moment at which it is asked makes no other question of it
    if (msg === 'method' || msg === 'sub') ask(write([method ?? name, params]).replace(/"\$date":-?\d+/g, ''))
    return write(value, ...how)
  }
  // what the server tells by itself, as where machines are now, sets the page moving anew
  const read = JSON.parse
  JSON.parse = (text: string, ...how: []) => {
    const value = read(text, ...how) as { msg?: string } | null
    if (/^(added|changed|removed)$/.test(value?.msg ?? '')) turns = 0
    return value
  }
  const load = window.fetch
  window.fetch = (what, how) => {
    ask(`${how?.method ?? 'GET'} ${what instanceof Request ? what.url : String(what)}`)
    return load(what, how)
  }

  const turn = () => {
    if (++turns === MOST_TURNS) console.error(`Nobody touches the page, and it never rests: ${new Error().stack}`)
  }
  const [frame, later] = [window.requestAnimationFrame, window.setTimeout]
  window.requestAnimationFrame = run => (turn(), frame(run))
  const SOON = 50
  window.setTimeout = ((run: () => void, pause = 0, ...given: []) => {
    if (pause < SOON) turn()
    return later(run, pause, ...given)
  }) as typeof setTimeout
}
