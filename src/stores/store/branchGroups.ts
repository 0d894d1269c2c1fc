export interface Branch {
  _id: string
  name: string
}
export interface BranchGroup<Card> extends Branch {
  storeItems: Card[]
}

/** One group for each branch that has cards here; the first takes those without a branch, and of one that is gone. */
export function groupsOf<Card extends { company_branch_id?: string | undefined }>(
  items: readonly Card[],
  branches: readonly Branch[],
): BranchGroup<Card>[] {
  // a group keeps its id whenever it is loaded anew: another one would draw its cards afresh, and shut a menu open there
  if (!branches.length) return [{ _id: '', name: '', storeItems: [...items] }]
  const known = new Set(branches.map(({ _id }) => _id))
  const branchOf = ({ company_branch_id: id }: Card) => (id && known.has(id) ? id : branches[0]!._id)
  return branches
    .map(({ _id, name }) => ({ _id, name, storeItems: items.filter(item => branchOf(item) === _id) }))
    .filter(group => group.storeItems.length)
}
