/*
 * Fills the sample farm with lists of accounting codes and ties its records to them, then adds a
 * list of shifts and two attributes for activities. Each accounting list is imported from a file
 * and handed on as its id with a lookup from code to stored value, so links and attributes hold
 * the ids of values and not the codes. The tables of codes are matched by kind of work, crop name,
 * machine type and person. Both steps run one after the other as the sample farmer, whose account
 * has to exist by then.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Companies } from '../../../accounts/data/companies.ts'
import { Users } from '../../../accounts/data/users.ts'
import { ActivityType } from '../../../core/data/activityTypes.ts'
import { EagriCrops } from '../../../eagri/data/codeLists/crops.ts'
import { Machines } from '../../../machines/data/machines.ts'
import { findUser, ownedWhere } from '../../../platform/data.ts'
import { asUser, readCsv, sample, samplePerson } from '../../../platform/server.ts'
import { CustomAttributes } from '../../data/customAttributes.ts'
import { Enumerations, EnumerationValues } from '../../data/enumerations.ts'
import { EnumerationsMap } from '../../data/enumerationsMap.ts'
import { exportFiles } from '../../data/importing.ts'
import type { Context } from '../../data/schemas/customAttributes.ts'
import { importValues } from '../importing.ts'

/** A list as the accounting program exports it, and the numbers in it by the values' ids. */
async function accountingList(name: string, adapter: keyof typeof exportFiles) {
  const _id = Enumerations.insert({ name, adapter, label: ['internal_id', 'name'] })
  // The import has to finish before the values are read below, or the lookup would be built
  // without them.
  await importValues(
    Enumerations.findOne(_id)!,
    readCsv(readFileSync(join(import.meta.dirname, exportFiles[adapter]), 'utf8')),
  )
  const values = new Map(
    EnumerationValues.find({ enumeration_id: _id })
      .fetch()
      .map(value => [value.internal_id, value._id]),
  )
  // A code that the imported file lacks gives undefined here without an error, so the codes in the
  // tables below have to occur in the files.
  return { _id, value: (internal_id: string) => values.get(internal_id)! }
}

type AccountingList = Awaited<ReturnType<typeof accountingList>>

/** Kinds of work by their numbers among the works. */
const works: Record<string, string> = {
  [ActivityType.TILLING]: '20',
  [ActivityType.PLANTING]: '21',
  [ActivityType.FERTILIZING]: '22',
  [ActivityType.SPRAYING]: '23',
  [ActivityType.IRRIGATING]: '24',
  [ActivityType.HARVESTING]: '30',
  [ActivityType.MOVING]: '31',
  [ActivityType.MOVINGTOFIELD]: '32',
  [ActivityType.CUTTING]: '40',
  [ActivityType.TURNING]: '41',
  [ActivityType.MTURNING]: '42',
  [ActivityType.PASTURING]: '50',
  [ActivityType.STALLING]: '51',
  [ActivityType.TRANSPORT]: '90',
}

/**
 * The first pattern that fits the start of the crop's name decides. Maize is split by its use:
 * 'Kukuřice na zrno' gives 111, 'Kukuřice na siláž' gives 115, and plain 'Kukuřice' gives nothing.
 */
const divisions: [crops: RegExp, division: string][] = [
  [/^(Pšenice|Ječmen|Oves|Žito|Tritikale|Kukuřice na zrno)/, '111'],
  [/^(Řepka|Slunečnice|Mák|Hořčice|Sója)/, '112'],
  [/^(Hrách|Peluška|Bob)/, '113'],
  [/^(Brambory|Cukrovka|Řepa)/, '114'],
  [/^(Jetel|Vojtěšk|Tráv|Travní|Kukuřice na siláž)/, '115'],
]

const valuations: Record<string, string> = { tractor: '11', self_propelled_machine: '20', truck: '30', loader: '40' }

const people: [person: Parameters<typeof samplePerson>[0], worker: string, profession: string][] = [
  ['farmer', '1001', '1'],
  ['driver', '1002', '2'],
  ['storekeeper', '1003', '4'],
]

/**
 * Gives the new attribute's id, which serves as the key in custom_attributes. With a type_id the
 * attribute takes its values from that list; without one it is free text.
 */
const attribute = (context: Context, name: string, type_id?: string, filterable = false) =>
  CustomAttributes.insert({ name, context: [context], type: type_id ? 'enumeration' : 'text', type_id, filterable })

/** The farm pays its people by an accounting program, which needs its own codes for everything that wages follow from. */
async function fillAccounting(): Promise<void> {
  Companies.update(findUser(samplePerson('farmer'))!.companyId ?? undefined, {
    $set: { 'profile.integrations.ekosoft': { enabled: true } },
  })
  // The lists come back in the order of the calls, so a name on the left has to keep the place of
  // its call.
  const [work, division, valuation, wage, profession, worker] = [
    await accountingList('Práce', 'ekosoftWorks'),
    await accountingList('Vnitropodnikové členění', 'ekosoftInternalDivision'),
    await accountingList('Ocenění strojů a služeb', 'ekosoftInternalValuationOfMachinesAndServices'),
    await accountingList('Druhy mezd', 'ekosoftWagesTypes'),
    await accountingList('Profese', 'ekosoftProfessions'),
    await accountingList('Pracovníci', 'ekosoftWorkers'),
  ]
  const map = (context: 'activity' | 'crop', context_id: string, list: AccountingList, code: string) =>
    EnumerationsMap.insert({ context, context_id, enumeration_id: list._id, enumeration_values: [list.value(code)] })
  for (const [type, code] of Object.entries(works)) map('activity', type, work, code)
  for (const crop of EagriCrops.find({ user_id: null }).fetch()) {
    // A crop without a name is tested as an empty string, fits no pattern and is left without a
    // division.
    const [, code] = divisions.find(([crops]) => crops.test(crop['lpi:NAZEV'] ?? '')) ?? []
    if (code) map('crop', crop._id, division, code)
  }

  const valued = attribute('machine', 'Ocenění v účetnictví', valuation._id, true)
  for (const { _id, type } of Machines.find(ownedWhere()).fetch()) {
    const code = valuations[type]
    if (code) Machines.direct.update(_id, { $set: { custom_attributes: { [valued]: valuation.value(code) } } })
  }
  const employed = attribute('user', 'Pracovník v účetnictví', worker._id)
  const trained = attribute('user', 'Profese', profession._id, true)
  const paid = attribute('user', 'Druh mzdy', wage._id)
  for (const [person, number, trade] of people) {
    // For the driver this looks up worker 1002 and profession 2; the wage type is 101 for all
    // three people.
    const values = { [employed]: worker.value(number), [trained]: profession.value(trade), [paid]: wage.value('101') }
    Users.update(samplePerson(person), { $set: { 'profile.custom_attributes': values } })
  }
}

function fillShifts(): void {
  const enumeration_id = Enumerations.insert({ name: 'Směny', adapter: 'default', label: ['name'] })
  for (const name of ['Ranní', 'Odpolední', 'Noční']) EnumerationValues.insert({ enumeration_id, name })
  attribute('activity', 'Směna', enumeration_id, true)
  // The undefined type makes this a text attribute, and the last argument still makes it
  // filterable.
  attribute('activity', 'Zakázka', undefined, true)
}

sample('definitions', ['accounts', 'registers', 'machines'], () =>
  asUser(samplePerson('farmer'), async () => {
    await fillAccounting()
    fillShifts()
  }),
)
