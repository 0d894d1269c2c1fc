let spoken: Pick<Console, 'log' | 'dir'> | undefined

/** Silences what the program tells the console, for whoever listens for a message of his own. */
export const DebuggerHelper = {
  disableConsoleLog(): void {
    // a second call must not keep the silence as if it were the console's own voice
    spoken ??= { log: console.log, dir: console.dir }
    console.log = console.dir = () => {}
  },
  enableConsoleLog(): void {
    Object.assign(console, spoken)
    spoken = undefined
  },
}
