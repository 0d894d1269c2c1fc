// Other screens listen to these by their full names, such as "dynacropStore/setFieldId".

export const imageryMutationTypes = {
  SET_ITEM: 'setItem',
  SET_LOADING: 'setLoading',
  SET_LAST_NITROGEN_SUBSCRIPTION: 'setLastNitrogenSubscription',
  SET_HAS_SUPPORTED_CROP: 'setHasSupportedCrop',
  SET_SAVING_NITROGEN: 'setSavingNitrogen',
} as const

/**
 * The values, not the keys, become part of the full names: 'setFieldId' is heard as
 * "dynacropStore/setFieldId", so changing a value cuts off its listeners without a type error at a
 * plain string. Values must also stay distinct, since of two equal computed keys in one object
 * only the last survives. Mind the near twins 'setValidObservation' and 'setValidObservations'.
 */
export const dynacropMutationTypes = {
  SET_FIELD_ID: 'setFieldId',
  SET_FIELD_GEOMETRY: 'setFieldGeometry',
  SET_OBSERVATIONS: 'setObservations',
  SET_ZONATIONS: 'setZonations',
  SET_VALID_OBSERVATIONS: 'setValidObservations',
  SET_OBSERVATIONS_FILTER_LAYER: 'setObservationsFilterLayer',
  SET_OBSERVATIONS_FILTER_DATE_FROM: 'setObservationsFilterDateFrom',
  SET_OBSERVATIONS_FILTER_DATE_TO: 'setObservationsFilterDateTo',
  SET_ZONATIONS_FILTER_LAYER: 'setZonationsFilterLayer',
  SET_ZONATIONS_FILTER_DATE_FROM: 'setZonationsFilterDateFrom',
  SET_ZONATIONS_FILTER_DATE_TO: 'setZonationsFilterDateTo',
  SET_ZONATIONS_FILTER_NUMBER_OF_ZONES: 'setZonationsFilterNumberOfZones',
  SET_SHOW_CONTROL_PANEL: 'setShowControlPanel',
  SET_SELECTED_ZONATION: 'setSelectedZonation',
  SET_SELECTED_OBSERVATION: 'setSelectedObservation',
  SET_SELECTED_VALID_OBSERVATION: 'setSelectedValidObservation',
  SET_SELECTED_DATE: 'setSelectedDate',
  SET_VALID_OBSERVATION: 'setValidObservation',
} as const
