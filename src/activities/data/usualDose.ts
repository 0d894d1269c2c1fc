import { Units } from '../../core/data/units.ts'
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'

type Contents = Pick<Fertilizer, 'CH_N' | 'CH_P' | 'CH_K' | 'CH_CA' | 'organic_substance' | 'TYP_MJ'>

/** What people mean who write "30" for manure, "2" for lime, and "200" for saltpetre. */
export function usualDoseUnit({ CH_N, CH_P, CH_K, CH_CA, organic_substance, TYP_MJ }: Contents): string {
  const isLime = !!CH_CA && !CH_N && !CH_P && !CH_K
  if (organic_substance || isLime) return Units.T_HA.value
  return TYP_MJ === 'O' ? Units.L_HA.value : Units.KG_HA.value
}
