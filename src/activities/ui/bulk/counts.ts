/*
 * Puts a count before the noun form that agrees with it, for bulk updates and merges alike.
 */
import { textTable } from '../../../platform/data.ts'

/**
 * An index into three forms, so their order matters: 1 gives 0, 3 gives 1, and both 0 and 5 give
 * 2.
 */
const place = (count: number) => (count === 1 ? 0 : count >= 2 && count <= 4 ? 1 : 2)

const updated = ['activity1', 'activity2', 'activity3'] as const
const inUpdate = textTable('packages.ui-activities.components.ActivitiesBulkUpdateForm.activityOptions.', updated)
const merged = ['activityCount1', 'activityCount2', 'activityCount3'] as const
const inMerge = textTable('packages.ui-activities.components.ActivitiesBulkMergeForm.', merged)

/** What is changed: "3 aktivity". */
export const updatedCount = (count: number): string => `${count}\u00a0${inUpdate(updated[place(count)])}`
export const mergedCount = (count: number): string => `${count}\u00a0${inMerge(merged[place(count)])}`
