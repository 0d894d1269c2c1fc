import { go, goBack } from '../../platform/browser.ts'

/** Back to where somebody came from; whoever opened the page by its address stays in the program. */
export const leaveTo = (list: string): unknown =>
  (history.state as { back?: string | null } | null)?.back ? goBack() : go(list)
