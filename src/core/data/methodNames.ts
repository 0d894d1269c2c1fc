/** Every key with the stem before it: `names('Orvana_Stores_', 'GetStores').GetStores` is "Orvana_Stores_GetStores". */
export function names<Stem extends string, Key extends string>(stem: Stem, ...keys: Key[]) {
  // Joins stem and key as they are, so the stem must bring its own trailing underscore:
  // 'Cuzk_Data_' with 'GetPropertySheets' gives "Cuzk_Data_GetPropertySheets". Renaming a key
  // therefore renames the method that is called; where the two must differ, the table spreads this
  // result and writes the odd pair out beside it. The cast is needed because `Object.fromEntries`
  // forgets which keys went in; with it a misspelt key fails to compile and each value has its
  // exact literal type. `readonly` holds for the compiler only, since the object isn't frozen. A
  // repeated key collapses into one entry, and no keys give an empty object.
  return Object.fromEntries(keys.map(key => [key, stem + key])) as { readonly [K in Key]: `${Stem}${K}` }
}

/**
 * What the server's methods are called: by area, group and operation. Some names don't follow from their key, and older
 * ones keep the prefix they were given: clients in the field call them by it.
 */
export const OrvApi = {
  Activities: {
    ActivitiesApi: names(
      'Kelmora_Activities_',
      'GetActivity',
      'IsUserConfirmed',
      'GetTimeline',
      'GetStatistics',
      'GetMachinesTimeline',
      'GetImplementsTimeline',
      'IsMy',
      'ChangePrivateTrack',
      'ChangeUserConfirmation',
      'GetActivitiesByFieldCount',
      'GetActivitiesByFieldsGroupCount',
    ),
    CurrentActivitiesApi: names('Activities_CurrentActivities_', 'GetLastCurrentActivity', 'GetCurrentActivity'),
  },
  AppLogs: {
    AppLogsApi: names('AppLogs_AppLogs_', 'GetLastNImports'),
  },
  Calendar: {
    EventsApi: names('Calendar_Events_', 'FindByFilters'),
  },
  CustomAttributes: {
    EnumerationsApi: names(
      'Orvana_CustomAttributes_',
      'SaveEnumeration',
      'DeleteEnumeration',
      'GetEnumerationById',
      'FindByFilters',
    ),
    EnumerationsMapApi: {
      ...names('Orvana_CustomAttributes_', 'SaveEnumerationsMap'),
      FindByFilters: 'Orvana_CustomAttributes_FindEnumerationsMapByFilters',
    },
    CustomAttributesApi: {
      ...names('Orvana_CustomAttributes_', 'SaveCustomAttribute', 'DeleteCustomAttribute', 'GetCustomAttributeById'),
      FindByFilters: 'Orvana_CustomAttributes_FindCustomAttributesByFilters',
    },
    EnumerationValuesApi: names(
      'Orvana_CustomAttributes_',
      'SaveEnumerationValue',
      'DeleteEnumerationValue',
      'GetEnumerationValueById',
      'FindEnumerationValuesByFilters',
      'GetFieldsByAdapter',
    ),
  },
  Cuzk: {
    PlatsApi: names('Cuzk_Plats_', 'GetPlats', 'GetUnusedPlats', 'GetUsedPlats', 'GetPlatsWithoutRental'),
    PlatUserDataApi: names('Cuzk_Plats_', 'GetPlatUserDataByPlats', 'GetPropertySheets', 'GetPlatDetails'),
    CuzkDataApi: names('Cuzk_Data_', 'GetPropertySheets'),
  },
  Departments: {
    DepartmentsApi: {
      ...names('Orvana_Departments_', 'SaveDepartment', 'DeleteDepartment', 'GetDepartmentById'),
      FindByFilters: 'Orvana_Departments_FindDepartmentsByFilters',
    },
  },
  Dynacrop: {
    DynacropApi: names(
      'Orvana_Dynacrop_',
      'SubscribeField',
      'FetchFieldGeometry',
      'CreateZonation',
      'FetchZonations',
      'DownloadObservation',
      'FetchObservations',
      'FetchValidObservations',
      'ProcessZonation',
      'ComputeZonationAreas',
    ),
  },
  Eagri: {
    EagriCropsApi: names('Orvana_Crops_', 'GetSelectOptions'),
    EagriFertilizersNitroApi: names('Orvana_UserFertilizers_', 'FindById', 'GetSelectOptions'),
    EagriPlantsProtectionsApi: names('Orvana_PlantsProtections_', 'FindById', 'GetSelectOptions'),
    ImporterApi: names(
      'Orvana_Eagri_',
      'ImportEPH',
      'AddToImportEPH',
      'FindAllActivitiesToExport',
      'RemoveActivitiesFromExport',
    ),
    HarmfulOrganismsApi: names('Orvana_Eagri_', 'GetHarmfulOrganismsOptions'),
    EagriLandAreasApi: names('Orvana_EagriLandAreas_', 'RemoveByFilters'),
    EagriDistrictsApi: names('Orvana_EagriDistricts_', 'GetDistricts'),
  },
  Ekosoft: {
    EkosoftApi: {
      Save: 'Ekosoft_Ekosoft_SaveEkosoftActivity',
      Recount: 'Ekosoft_Ekosoft_RecountActivities',
    },
  },
  Events: {
    EventsApi: names('Orvana_Events_', 'DeleteEventByContextAndTemplate', 'GetEmailPreview'),
  },
  Fields: {
    FieldsApi: {
      ...names(
        'Orvana_Fields_',
        'GetFieldsByIds',
        'GetCustomersCid',
        'RemoveFields',
        'ChangeLandArea',
        'GetSelectOptions',
      ),
      RemoveByFilters: 'Orvana_Fields_RemoveFieldsByFilters',
    },
    FieldCropsApi: names('Orvana_FieldCrops_', 'GetFieldCrops', 'GetExistFieldCropOptions'),
  },
  Filters: {
    FilterSetsApi: names('Orvana_FilterSets_', 'FindByFilters', 'SubmitFilterSet', 'RemoveFilterSet', 'FindById'),
  },
  Fs: {
    ParcelFilesApi: {
      Import: 'Orvana_Fs_ImportParcelFiles',
      FindByFilters: 'Orvana_Fs_FindParcelFilesByFilters',
    },
  },
  Machines: {
    MachinesApi: {
      ...names('Kelmora_Machines_', 'SubmitBulkGuard', 'ChangeOrder', 'GetSelectOptions'),
      GetDistanceStatisticsForMachines: 'Orvana_Activities_GetDistanceStatisticsForMachines',
    },
    MachinesAttachmentsApi: names('Orvana_MachinesAttachments_', 'CreateOrUpdate', 'Delete', 'GetAttachments'),
    MImplementsApi: names('Kelmora_MImplements_', 'ChangeOrder'),
    CurrentTrackersApi: names('Kelmora_CurrentTrackers_', 'GetCurrentTrackersByIds'),
  },
  PublicApi: {
    Jwt: names('Orvana_PublicApi_', 'EnableOrCreate', 'Disable'),
  },
  Refueling: {
    RefuelingApi: names(
      'Orvana_Refueling_',
      'FilterRefueling',
      'GetDrivers',
      'GetFuelStations',
      'GetFuelTypes',
      'GetDieselName',
      'GetPairingKeys',
      'ProcessCompanyRefueling',
      'ProcessUserRefueling',
      'ResetMachineRefueling',
      'ResetUserRefueling',
    ),
  },
  Rentals: {
    RealEstatesApi: names('Cuzk_Rentals_', 'GetOwnRealEstates'),
    PaymentsApi: names('Orvana_Rentals_', 'DeletePayment'),
    LegalRelationshipsApi: names('Orvana_Rentals_', 'GetLegalRelationships'),
    TaxesApi: names('Orvana_Rentals_', 'GetTaxReturnForPlat'),
  },
  Reports: {
    EkosoftExportApi: {
      ...names('Orvana_Reports_', 'MarkActivityAsExported'),
      Export: 'Orvana_Reports_EkosoftExport',
    },
  },
  Sensors: {
    SensorsApi: names(
      'Orvana_Sensors_',
      'MoveSensorDataAdmin',
      'GetSensorOptionsAdmin',
      'CompleteDataAdmin',
      'CalculateTimeWindows',
    ),
  },
  Stores: {
    StoresApi: names(
      'Orvana_Stores_',
      'SubmitStore',
      'DeleteStore',
      'GetStores',
      'UpdateStoreOrder',
      'GetSelectOptions',
    ),
    StoreItemsApi: names(
      'Orvana_StoreItems_',
      'SubmitStoreItem',
      'DeleteStoreItem',
      'GetStoreItems',
      'GetStoreItem',
      'GetStats',
      'UpdateStoreItemOrder',
      'MergeStoreItems',
      'GetSelectOptions',
      'TransferStoreItem',
    ),
    ItemMovesApi: names(
      'Orvana_ItemMoves_',
      'SubmitItemMove',
      'DeleteItemMove',
      'GetItemMove',
      'GetItemMoves',
      'GetItemMovesForStores',
    ),
    StoreScheduledMoveRulesApi: names(
      'Orvana_StoreScheduledMoveRules_',
      'SubmitStoreScheduledMoveRule',
      'DeleteStoreScheduledMoveRule',
      'GetStoreScheduledMoveRules',
    ),
  },
  Users: {
    CompaniesApi: {
      ...names('Orvana_User_', 'GetMyCompany'),
      SaveIntegrations: 'Orvana_User_SaveCompanyIntegrations',
      SaveProfile: 'Orvana_User_SaveCompanyProfile',
    },
    UserApi: {
      ...names(
        'Orvana_User_',
        'GetCompanies',
        'GetCompaniesSelectOptions',
        'SaveViewSettings',
        'SaveMachinesSettings',
        'SaveTablesSettings',
        'SavePrivateTrack',
        'SetUsersFirstSensorFlag',
        'SaveMapSettings',
        'SaveUserInfoMail',
        'UpdateActivityTypeOrder',
        'GetUserDefaultFilterSet',
        'SetUserDefaultFilterSet',
      ),
      SetRoles: 'Orvana_Roles_SetRoles',
    },
    RolesApi: names('Orvana_UsersRoles_', 'FindByFilters', 'DeleteRole', 'Save', 'GetRoleById'),
  },
} as const
