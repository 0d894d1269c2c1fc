import { textTable } from '../../platform/data.ts'

/** Groups of the crop register, by its numbers. */
const GROUPS = ['1', '2', '3', '4', '5', '6', '7', '8', '9', '10', '11', '12'] as const
type Group = (typeof GROUPS)[number]
const name = textTable('crops.group.', GROUPS)

/** "Obiloviny"; a farm's own crops belong to no group. */
export const cropGroupName = (group: string | null | undefined): string | undefined =>
  GROUPS.includes(group as Group) ? name(group as Group) : undefined
