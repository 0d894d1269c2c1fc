import { textTable } from '../../../platform/data.ts'

const KINDS = ['crop', 'fertilizer', 'protection'] as const
/** What a farm may add to the registers for itself. */
export type OwnKind = (typeof KINDS)[number]

/** "Přidat vlastní plodinu" */
export const addingOf = textTable('activities.form.search.addOwn.', KINDS)
