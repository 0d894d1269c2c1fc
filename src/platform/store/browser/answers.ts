/** The answer, or undefined once the failure has been noted: the state then stays as it was. */
export async function answered<T>(work: Promise<T>): Promise<{ answer: T } | undefined> {
  try {
    return { answer: await work }
  } catch (failure) {
    console.error(failure)
    return undefined
  }
}

/** Lets only the answer to the newest question through. */
export function newest() {
  let asked = 0
  return async <T>(work: Promise<T>): Promise<{ answer: T } | undefined> => {
    const mine = ++asked
    const found = await answered(work)
    return mine === asked ? found : undefined
  }
}

/** Puts what is committed in its place in the state. */
export const put =
  <S, K extends keyof S>(member: K) =>
  (state: S, value: S[K]): void =>
    void (state[member] = value)
