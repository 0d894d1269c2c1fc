/** Milliseconds of work at a time: in between, the page draws itself and answers to whoever uses it. */
const SLICE = 8

const works: (() => void)[] = []
let next = 0
let channel: MessageChannel | undefined

/** Takes in what arrives, in its order; also in a hidden tab, where timers hardly run but messages to oneself do. */
export function inOrder(work: () => void): void {
  works.push(work)
  if (works.length - next === 1) goOn()
}

function goOn(): void {
  if (!channel) {
    channel = new MessageChannel()
    channel.port1.onmessage = slice
  }
  channel.port2.postMessage(undefined)
}

function slice(): void {
  const end = performance.now() + SLICE
  while (next < works.length) {
    try {
      works[next++]!()
    } catch (fault) {
      // one that fails doesn't hold up the others
      console.error(fault)
    }
    if (performance.now() >= end) break
  }
  if (next < works.length) return goOn()
  works.length = next = 0
}
