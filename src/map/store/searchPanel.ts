import { storeLayerVisibility } from '../../accounts/data/users.ts'
import { endOfDay } from '../../core/data/dates.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { type FieldSearchResult, loadMapSearchResults, type MapSearch, newSearch, searchAmong } from './fieldSearch.ts'
import { isLayerOn } from './layerSwitches.ts'
import type { OpenMap } from './openMap.ts'
import { type MapFinding, searches } from './mapParts.ts'
import { withSignal } from './withSignal.ts'

/** Things of one kind that were found beside the fields. */
export interface FoundThings {
  name: string
  /** Key of the text. */
  label: string
  found: readonly MapFinding[]
}

/** What the panel of the search is given. */
export default function searchPanelData(map: OpenMap) {
  const { farm, machines, screen } = map
  let asked: MapSearch = newSearch()
  return {
    /** Fields that were divided, joined or archived meanwhile are found as they are now. */
    drawnFields: () => (screen.state.fieldsFetchFinished ? screen.state.drawnFields : undefined),
    async onSearch(text?: string) {
      asked = newSearch(text, endOfDay(screen.state.fieldsValidIn))
      return (await withSignal(loadMapSearchResults(asked))) ?? searchAmong(farm.fields.values(), asked)
    },
    onLoadMore() {
      asked = { ...asked, skip: asked.skip + asked.limit }
      return loadMapSearchResults(asked)
    },
    onItemClick({ _id, isCustomers, isUndrawn }: FieldSearchResult) {
      if (isUndrawn) return void (userIsInRoleOrIsCompanyAdmin('fields.edit') && map.drawing.startFor(_id))
      for (const layer of ['lpisFields', ...(isCustomers ? ['customerFields'] : [])])
        if (!isLayerOn(layer)) storeLayerVisibility(layer, true)
      // the map would go back to the machine that it follows
      machines.resetMachineFocus()
      farm.focus(_id)
      farm.point(_id)
    },
    /** One kind that can't be searched now doesn't hide the others. */
    async onSearchOthers(text = ''): Promise<FoundThings[]> {
      const asking = searches().map(async ({ name, label, find }) => {
        const { default: search } = await find()
        const found = (await search(map as never, text)).map(thing => ({
          ...thing,
          open() {
            machines.resetMachineFocus()
            return thing.open()
          },
        }))
        return { name, label, found }
      })
      const answers = await Promise.allSettled(asking)
      return answers.flatMap(answer => (answer.status === 'fulfilled' && answer.value.found.length ? answer.value : []))
    },
  }
}
