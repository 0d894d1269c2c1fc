import { areas } from '../../../platform/browser.ts'

/** Whether some area has brought the component of this name, which templates use without an import. */
export const isRegistered = (name: string): boolean => areas.some(({ components }) => !!components?.[name])
