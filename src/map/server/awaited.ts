import { answer } from '../../platform/server.ts'
import { getLastActivityOfField, getMachineList } from '../data/awaited.ts'

answer(getLastActivityOfField, () => null)
answer(getMachineList, () => [])
