import { cadastralAreas } from '../../../core/data/cadastralAreas.ts'
import { formatHectares } from '../../../core/data/formatting.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { addUnder, Failure, latinise, t } from '../../../platform/data.ts'
import type { RegistryUser } from '../../data/publicRegister.ts'
import type { Portal } from '../portal/portal.ts'
import { blocksOnMap } from './landMap.ts'
import { blocksIn, blocksSeenOf, placeOf } from './weeklyExport.ts'

/** The farmer is asked to name the area better. */
const WHICH_AREA = 409
const MOST_NAMED = 10

/** Code of the cadastral area that somebody means, by its name, a beginning that no other shares, or the code itself. */
function areaCode(typed: string): string | undefined {
  if (/^\d{6}$/.test(typed)) return typed
  const all = cadastralAreas()
  if (!all.length) throw new Failure(WHICH_AREA, 'core.cadastralAreas.off')
  const name = latinise(typed)
  const alike = all.filter(({ plain }) => plain.startsWith(name))
  const area = alike.find(({ plain }) => plain === name) ?? (alike.length === 1 ? alike[0] : undefined)
  if (area || !alike.length) return area?.c_katuz
  const areas = alike
    .slice(0, MOST_NAMED)
    .map(({ c_katuz, n_katuz, obec_okres }) => `${c_katuz} ${n_katuz}, ${obec_okres}`)
  throw new Failure(WHICH_AREA, t('eagri.publicLand.whichArea', { areas: areas.join('\n') }))
}

/** Who has land there, the largest first. */
function usersOf(land: readonly LandArea[]): RegistryUser[] {
  const hectares = (blocks: readonly LandArea[]) => blocks.reduce((sum, { VYMERA }) => sum + (Number(VYMERA) || 0), 0)
  const users = new Map<string, LandArea[]>()
  for (const block of land) {
    const id = block.UZIVATEL?.IDUZIVATELE
    if (id) addUnder(users, id, block)
  }
  return [...users]
    .map(([id, blocks]) => ({ id, blocks, area: hectares(blocks) }))
    .sort((one, other) => other.area - one.area)
    .map(({ id, blocks, area }) => {
      const { OBCHODNIJMENO, IC } = blocks[0]!.UZIVATEL!
      const names = [...new Set(blocks.flatMap(({ district }) => district?.KUNAZEV ?? []))].join(', ')
      return {
        IDUZIVATELE: id,
        OBCHODNIJMENO: OBCHODNIJMENO ?? t('eagri.publicLand.unnamed', { id }),
        ...(IC && { IC }),
        districts: [names, t('eagri.publicLand.land', { count: blocks.length, area: formatHectares(area) })]
          .filter(Boolean)
          .join(', '),
      }
    })
}

/** What the land register tells everybody: whose the blocks of a cadastral area are, and where else he has some. */
export const publicLand: Pick<Portal, 'search' | 'blocksOf'> = {
  async search(text) {
    const area = areaCode(text.trim())
    if (!area) return []
    try {
      return usersOf(await blocksIn(area))
    } catch (error) {
      console.error('The public land register:', error)
      throw new Failure(503, 'eagri.publicLand.silent')
    }
  },
  async blocksOf(registryUser) {
    const seen = blocksSeenOf(registryUser)
    const UZIVATEL = seen[0]?.UZIVATEL
    if (!UZIVATEL) throw new Error(`Nobody has looked for the land of ${registryUser} lately`)
    const others = await blocksOnMap(registryUser).catch((error: unknown) => {
      // the land of the area that was asked for is here all the same
      console.error('The map of the land register:', error)
      return undefined
    })
    // the export says more of a block than the map
    const blocks = new Map(
      [...(others ?? []).map(block => ({ ...block, UZIVATEL })), ...seen].map(block => [placeOf(block), block]),
    )
    return { blocks: [...blocks.values()].map(record => ({ record })), isPartial: !others }
  },
}
