import { shallowReactive } from 'vue'
import { useAnswer } from '../../../platform/browser.ts'
import type { FertilizerReportRow } from '../../../reports/data/fertilizerRows.ts'
import { FieldsFertilizersReportApi } from '../../../reports/data/fertilizers.ts'

interface Shown {
  /** None where grass grows that nobody has entered. */
  fieldCropId?: string | undefined
  fieldId: string
  day?: Date
}
const keyOf = ({ fieldCropId, fieldId }: Shown) => fieldCropId ?? fieldId

/** What the crops that were looked at have got, by their ids. Only the one that is shown is asked for. */
export function useBalances(shown: () => Shown | undefined) {
  const known = shallowReactive(new Map<string, FertilizerReportRow | null>())
  const answer = useAnswer(() => {
    const asked = shown()
    return (
      asked && FieldsFertilizersReportApi.getCropReport.call(asked).then(report => void known.set(keyOf(asked), report))
    )
  })
  return {
    of: (fieldCropId: string) => known.get(fieldCropId),
    /** The balance that is shown; its question may have had no answer. */
    current() {
      const asked = shown()
      return asked && { report: known.get(keyOf(asked)), failed: !!answer.state.failure }
    },
  }
}
