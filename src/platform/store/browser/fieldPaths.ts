type Holder = Record<string, unknown>

const valueAt = (holder: unknown, steps: readonly string[]): unknown =>
  steps.reduce<unknown>((value, step) => (value as Holder | undefined)?.[step], holder)

/** Lets screens read a store module's state, and bind it both ways, by dotted paths. */
export const fieldPaths = {
  getters: {
    getField:
      (state: object) =>
      (path: string): unknown =>
        valueAt(state, path.split('.')),
  },
  mutations: {
    updateField(state: object, { path, value }: { path: string; value: unknown }): void {
      const steps = path.split('.')
      const last = steps.pop()!
      const holder = valueAt(state, steps) as Holder | undefined
      if (holder) holder[last] = value
    },
  },
}
