import { shallowReactive } from 'vue'
import { useAnswer } from '../../../platform/browser.ts'
import type { FertilizerReportRow } from '../../../reports/data/fertilizerRows.ts'
import { FieldsFertilizersReportApi } from '../../../reports/data/fertilizers.ts'

/** What the crops that were looked at have got, by their ids. Only the one that is shown is asked for. */
export function useBalances(shown: () => { fieldCropId: string; fieldId: string } | undefined) {
  const known = shallowReactive(new Map<string, FertilizerReportRow | null>())
  const answer = useAnswer(() => {
    const asked = shown()
    return (
      asked &&
      FieldsFertilizersReportApi.getCropReport.call(asked).then(report => void known.set(asked.fieldCropId, report))
    )
  })
  return {
    of: (fieldCropId: string) => known.get(fieldCropId),
    /** The question about the crop that is shown has had no answer. */
    hasFailed: () => !!answer.state.failure,
  }
}
