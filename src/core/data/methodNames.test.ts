import { expect, test } from 'vitest'
import { OrvApi } from './methodNames.ts'

test('no two operations share a name', () => {
  const groups = Object.values(OrvApi).flatMap(area => Object.values(area) as Record<string, string>[])
  const names = groups.flatMap(group => Object.values(group))
  expect([Object.keys(OrvApi).length, groups.length, names.length, new Set(names).size]).toEqual([22, 48, 177, 177])
})

test.each([
  [OrvApi.Fields.FieldsApi.GetFieldsByIds, 'Orvana_Fields_GetFieldsByIds'],
  [OrvApi.Calendar.EventsApi.FindByFilters, 'Calendar_Events_FindByFilters'],
  [OrvApi.CustomAttributes.EnumerationsApi.FindByFilters, 'Orvana_CustomAttributes_FindByFilters'],
  [OrvApi.Departments.DepartmentsApi.FindByFilters, 'Orvana_Departments_FindDepartmentsByFilters'],
  [OrvApi.Machines.MachinesApi.GetDistanceStatisticsForMachines, 'Orvana_Activities_GetDistanceStatisticsForMachines'],
  [OrvApi.Users.UserApi.SetRoles, 'Orvana_Roles_SetRoles'],
  [OrvApi.Cuzk.PlatUserDataApi.GetPropertySheets, 'Cuzk_Plats_GetPropertySheets'],
  [OrvApi.Cuzk.CuzkDataApi.GetPropertySheets, 'Cuzk_Data_GetPropertySheets'],
])('%s', (name, expected) => expect(name).toBe(expected))

test('a misspelt operation does not compile', () => {
  // @ts-expect-error there is no such operation
  expect(OrvApi.Fields.FieldsApi.GetFieldById).toBeUndefined()
})
