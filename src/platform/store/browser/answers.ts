/** The answer, or undefined once the failure has been noted: the state then stays as it was. */
export async function answered<T>(work: Promise<T>): Promise<{ answer: T } | undefined> {
  try {
    return { answer: await work }
  } catch (failure) {
    console.error(failure)
    return undefined
  }
}

/** Puts what is committed in its place in the state. */
export const put =
  <S, K extends keyof S>(member: K) =>
  (state: S, value: S[K]): void =>
    void (state[member] = value)
