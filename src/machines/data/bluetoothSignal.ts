const [WEAKEST, STRONGEST, LEVELS] = [35, 99, 20]

/** Units tell a signal by its loss: the higher the value, the farther the chip. */
export const BTESignal = {
  /** 0 for a chip beside the unit, 20 for one that is barely heard. */
  getSensitivityLevel(signal: number): number {
    return ((Math.min(STRONGEST, Math.max(WEAKEST, signal)) - WEAKEST) * LEVELS) / (STRONGEST - WEAKEST)
  },
  /** Whether the chip is near enough to count; a threshold of 0 switches it off. */
  isSignalOK(signal: number, threshold: number | null | undefined): boolean {
    return !!threshold && BTESignal.getSensitivityLevel(signal) <= threshold
  },
}
