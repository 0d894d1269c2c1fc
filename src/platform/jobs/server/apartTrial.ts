// What the test of `workApart` has done apart.
import { Failure } from '../../methods/failure.ts'

export function endless(): void {
  for (;;);
}
export function hungry(): number {
  const kept: object[] = []
  for (;;) kept.push({ n: kept.length })
}
export const numbers = (most: number): { n: number }[] => Array.from({ length: most }, (_, n) => ({ n }))
export function refusing(reason: string): void {
  throw new Failure(501, reason)
}
