/*
 * Answers requests for suppliers with those that belong to the caller.
 */
import { answer } from '../../platform/server.ts'
import { SuppliersApi, suppliersOfCaller } from '../data/suppliers.ts'

answer(SuppliersApi.findAllSupliers, suppliersOfCaller)
