import { computed } from 'vue'
import { useSubscription } from '../../../platform/browser.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { feedback, useFormState } from '../../../widgets/offers.ts'
import { PlatUserData, PlatUserDataApi } from '../../data/platUserData.ts'
import { TrackingSchema } from '../../data/schemas/platUserData.ts'

/** What the farm keeps about a parcel, and the form that says what is watched of it. */
export function useParcelData(platId: () => string | undefined) {
  useSubscription(PlatUserDataApi.PUB.DETAIL, () => {
    const id = platId()
    return id ? [id] : undefined
  })
  const data = computed(() => PlatUserData.findOne({ plat_id: platId() ?? '' }))
  const mayEdit = computed(() => userIsInRoleOrIsCompanyAdmin('real_estate.edit'))
  const form = useFormState({
    schema: TrackingSchema,
    document: () => data.value,
    save: values =>
      data.value
        ? PlatUserDataApi.save.call({ ...values, _id: data.value._id })
        : PlatUserDataApi.createIfNotExists.call({ ...values, plat_id: platId()! }),
    saved: () => feedback('packages.ui-vue-store.components.platUserDataStore.settingsSaved', 5000),
  })
  /** Requests hang on what the farm keeps, so it has to be there before the first. */
  const create = () => mayEdit.value && PlatUserDataApi.createIfNotExists.call({ plat_id: platId()! })
  return { data, form, mayEdit, create }
}
