/*
 * Answers with the farm's insurance prices that overlap the period and pass allowedMachines; $and
 * keeps the two conditions from overwriting each other's keys.
 */
import { overlapping } from '../../../fields/data/validity.ts'
import { InsurancePrices } from '../../../machines/data/insurancePrices.ts'
import { allowedMachines } from '../../../machines/data/machineRecords.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { EconomicsApi } from '../../data/economics/economicsApi.ts'

answer(EconomicsApi.getInsurancePrices, ({ dateFrom, dateTo }) =>
  InsurancePrices.find(ownedWhere({ $and: [overlapping(dateFrom, dateTo), allowedMachines('machine_id')] })).fetch(),
)
