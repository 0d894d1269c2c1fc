// Other screens listen to these by their full names, such as "fieldsStore/setSearch".

export const fieldsMutations = {
  SET_FIELDS: 'setFields',
  SET_LAND_AREAS: 'setLandAreas',
  SET_SERCH: 'setSearch',
  SET_SERCH_LA: 'setSearchLa',
  SET_CROPS_ID: 'setCropsId',
  SET_ARCHIVE: 'setArchive',
  SET_VALIDIN: 'setValidIn',
  SET_TOOLBAR_ACTIVE: 'setToolbarActive',
  SET_LOADING: 'setLoading',
  SET_CROPS_OPTIONS: 'setCropsOptions',
} as const
