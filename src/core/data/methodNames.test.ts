/*
 * Guards the table of method names from three sides: each name in it must be registered on the
 * server, chosen names must keep their exact spelling, and an unknown key must fail type checking.
 */
import { expect, test } from 'vitest'
import { loadAreas } from '../../app/server/areas.ts'
import { methods } from '../../platform/data.ts'
import { OrvApi } from './methodNames.ts'

test('every name is that of a method', async () => {
  // The areas are loaded before `methods` is consulted, as the lookup below needs the registry
  // filled.
  await loadAreas()
  // Flattens two levels, area and then group, down to the plain strings; a group nested any deeper
  // would put objects among the names.
  const names = Object.values(OrvApi).flatMap(area =>
    Object.values(area).flatMap((group: object) => Object.values(group) as string[]),
  )
  // Comparing the leftovers with an empty list makes a failure print the very names that have no
  // method.
  expect(names.filter(name => !methods.has(name))).toEqual([])
})

// Literal strings on the right catch a changed stem or key even if the server's method was renamed
// along with it. The pairs include names that depart from their group's stem or key, and one key,
// GetPropertySheets, that leads to two methods.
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

// The check is made by the type checker: should the key ever exist, or the types widen to any
// string, the directive below would itself become an error. At run time the lookup merely gives
// undefined.
test('a misspelt operation does not compile', () => {
  // @ts-expect-error there is no such operation
  expect(OrvApi.Fields.FieldsApi.GetFieldById).toBeUndefined()
})
