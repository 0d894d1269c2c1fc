import {
  type ChangedMeanwhile,
  currentCaller,
  Failure,
  owned,
  t,
  unauthorized,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { answer, asUser, callersPlace, inPortions, inTurns, transact } from '../../platform/server.ts'
import { Activities, ActivitiesApi } from '../data/activities.ts'
import { archive, Losses, mustGoWithWhole, remove, restore, writableOrArchived } from '../data/archiving.ts'
import type { Work } from '../data/bothChanged.ts'
import { mustBeAsSeen } from '../data/confirming.ts'
import { all } from '../data/filterQuery.ts'
import { listed } from '../data/methods.ts'
import { EDIT_ACTIVITIES, visible } from '../data/rights.ts'
import { gone, isGone, writable } from '../data/saving.ts'
import { tryOnly } from './tryOnly.ts'

// Whoever selects all pages of a list changes thousands of works at once. In one transaction these would keep everybody
// else waiting for seconds. So all of them are judged first, and then changed in portions, and others have their turn in
// between: one that can't be changed leaves all the others as they were.

type Ids = readonly string[]

/** So many works are changed in one transaction. */
const FEW = 20
/** Each has a stock to change: works with more of them together are not few. */
const FEW_PRODUCTS = 100
/** Milliseconds of changes after which others have their turn. */
const PORTION = 50

const productsOf = (ids: Ids): number =>
  Activities.find(owned(ids), { fields: { 'inputs.id': 1 } })
    .frozen()
    .reduce((sum, { inputs = [] }) => sum + inputs.length, 0)
const areFew = (ids: Ids): boolean => ids.length < 2 || (ids.length <= FEW && productsOf(ids) <= FEW_PRODUCTS)

/** Gives the outcomes of the change, which is made of all works at once or of each by itself. */
export async function changeEach<R>(given: Ids, change: (ids: Ids) => R): Promise<(R | undefined)[]> {
  if (areFew(given)) return [transact(() => change(given))]
  const ids = [...new Set(given)]
  // a store, too, may refuse what a work would take
  for await (const portion of inPortions(ids, { ms: PORTION }))
    tryOnly(() => {
      for (const id of portion) change([id])
    })
  return changeInPortions(ids, id => change([id]))
}

async function changeInPortions<R>(ids: Ids, change: (id: string) => R): Promise<(R | undefined)[]> {
  const outcomes: (R | undefined)[] = []
  function changeSome(portion: Iterable<string>) {
    if (!EDIT_ACTIVITIES.some(userIsInRoleOrIsCompanyAdmin)) throw unauthorized()
    for (const id of portion) outcomes.push(unlessGone(() => change(id)))
  }
  const { userId } = currentCaller()
  const address = callersPlace()
  // a call knows its caller's rights from its beginning, and he may have been dismissed since
  for await (const portion of inPortions(ids, { ms: PORTION }))
    asUser(userId, () => transact(() => changeSome(portion)), address)
  return outcomes
}

/** What a colleague has archived since the works were judged is as if he had done so after the change. */
function unlessGone<R>(change: () => R): R | undefined {
  try {
    return change()
  } catch (failure) {
    if (isGone(failure)) return undefined
    throw failure
  }
}

const { submitActivitiesFuel, changeUserConfirmation, changeActivitiesType, updateInputs } = ActivitiesApi

answer(submitActivitiesFuel, async given => {
  await changeEach(given.ids, ids => submitActivitiesFuel.run!({ ...given, ids: [...ids] }))
})
answer(changeUserConfirmation, async given => {
  const ids = [...new Set(listed(given.ids))]
  if (areFew(ids)) return transact(() => changeUserConfirmation.run!({ ...given, ids }))
  for await (const id of inTurns(ids)) writable(id)
  await changeInPortions(ids, id => changeUserConfirmation.run!({ ...given, ids: id }))
})
answer(changeActivitiesType, async given => {
  const changed = await changeEach(given.ids, ids => changeActivitiesType.run!({ ...given, ids: [...ids] }))
  return changed.flatMap(some => some ?? [null])
})
answer(updateInputs, async given => {
  await changeEach(given.ids, ids => updateInputs.run!({ ...given, ids: [...ids] }))
})

/**
 * Without what was deleted since it was chosen, maybe by the same change, which was broken off. Where somebody has carried out
 * one of the `plans`, others are to be chosen: whoever waited for a signal would else take it for deleted.
 */
function stillMeant(id: string | Ids, plans: Ids = [], before: Readonly<Record<string, Work>> = {}): string[] {
  const chosen = [...new Set(listed(id))]
  const there = Activities.find(all(owned(chosen), visible()), { fields: { done: 1 } }).frozen()
  if (!there.length) throw gone()
  if (there.some(({ _id, done }) => done !== false && plans.includes(_id)))
    throw new Failure('activity.not_saved', `activities.list.${chosen.length > 1 ? 'someDone' : 'done'}Meanwhile`)
  const ids = new Set(there.map(({ _id }) => _id))
  mustBeAsKnown(
    chosen.filter(each => ids.has(each) && Object.hasOwn(before, each)),
    before,
  )
  return chosen.filter(each => ids.has(each))
}

/** Refuses where colleagues have changed some of the works, and tells what of all these. */
function mustBeAsKnown(ids: Ids, before: Readonly<Record<string, Work>>): void {
  const now: Record<string, unknown> = {}
  const told = new Set<string>()
  for (const work of Activities.find(owned(ids)).frozen())
    try {
      mustBeAsSeen(work, before[work._id]!)
    } catch (refusal) {
      const { error, details } = refusal as Failure
      if (error !== 'common.changedMeanwhile') throw refusal
      const theirs = details as ChangedMeanwhile & { what: string }
      for (const field in theirs.now) now[`${work._id}.${field}`] = theirs.now[field]
      told.add(theirs.what)
    }
  if (!told.size) return
  const what = [...told].join(', ')
  const details = { fields: Object.keys(now), now, what }
  throw new Failure('common.changedMeanwhile', t('activities.list.changedMeanwhile', { what }), details)
}

answer(ActivitiesApi.removeActivity, async ({ id, proposals, plans, before }) => {
  const ids = stillMeant(id, plans, before)
  if (areFew(ids)) return transact(() => remove(ids, proposals))
  const together = new Set(ids)
  const judge = (each: string) => writableOrArchived([each], proposals).forEach(work => mustGoWithWhole(work, together))
  for await (const each of inTurns(ids)) unlessGone(() => judge(each))
  await changeInPortions(ids, each =>
    writableOrArchived([each], proposals).forEach(({ _id }) => Activities.remove(_id)),
  )
})

answer(ActivitiesApi.archiveActivity, async ({ id, returnFromArchive: isBack, known, proposals, plans, before }) => {
  const ids = stillMeant(id, plans, before)
  if (areFew(ids) && !(isBack && bringMany(ids))) return transact(() => archive(ids, !!isBack, known, proposals))
  const losses = new Losses()
  // whoever brings back one part of a merged work brings back them all
  const takenApart = new Set<string>()
  function judge(each: string) {
    const [work] = writableOrArchived([each], proposals)
    const whole = work?.merged_to
    if (!isBack || (!work?.merged_from?.length && (!whole || takenApart.has(whole)))) return
    tryOnly(() => restore(each, losses))
    if (whole) takenApart.add(whole)
  }
  for await (const each of inTurns(ids)) unlessGone(() => judge(each))
  losses.mustBeKnown(known)
  const change = (each: string) =>
    isBack
      ? writableOrArchived([each]).map(({ _id }) => restore(_id, new Losses())).length
      : archive([each], false, undefined, proposals)
  const changed = await changeInPortions(ids, change)
  return changed.reduce<number>((sum, count = 0) => sum + count, 0)
})

/** More works than one transaction may change: whoever takes a part of a merged work out of the archive takes out all parts. */
const MANY_PARTS = 100

function bringMany(ids: Ids): boolean {
  const works = writableOrArchived(ids)
  const wholes = Activities.find(owned(works.flatMap(work => work.merged_to ?? []))).frozen()
  return [...works, ...wholes].flatMap(work => work.merged_from ?? []).length > MANY_PARTS
}
