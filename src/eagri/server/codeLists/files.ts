import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { asList } from '../../../core/data/registry.ts'
import { collection, type Document, record, t, text } from '../../../platform/data.ts'
import { atStart, sample, schedule, settings, turn } from '../../../platform/server.ts'
import type { Product } from '../../data/codeLists/protections.ts'
import { registerFiles, type Row } from './entries.ts'
import { fetchRegisters, registerPath } from './fetching.ts'
import { portionsOf } from './portions.ts'
import { replacement, replaceRegister } from './replacing.ts'

/** Which state of a file each register was filled from. */
const Filled = collection('RegisterFiles', record({ _id: text().optional(), state: text() }))

/** A full list in the data folder takes the place of the short one that comes along. */
function fileOf(register: string): string {
  const full = registerPath(register)
  return existsSync(full) ? full : join(import.meta.dirname, 'sample', `${register}.json`)
}

/**
 * Products are invented, and who takes one for a registered one would write it into his records. What the codes of the
 * nitrate directive mean was put together without the register too.
 */
const nameOf: Record<string, string> = { protections: 'OJP', fertilizers: 'NAZ', nitroRules: 'TEXT' }
/** Those that are reported to the state by their ids, which are invented even where the rest is true. */
const reported = ['protections', 'fertilizers']
/** What manures hold is an average that the decree names, and rules find them by their names. */
const isInvented = ({ MD }: Row) => MD !== 'HS'
const mark = (register: string) =>
  t(register === 'protections' ? 'eagri.codeLists.notRegistered' : 'widgets.sample.mark')
const marked = (register: string, row: Row): Row => {
  const name = nameOf[register]
  return {
    ...row,
    ...(name && isInvented(row) && { [name]: `${row[name] as string} (${mark(register)})` }),
    ...(reported.includes(register) && { is_sample: true }),
    // a number of an authorisation that nobody has given would stand in the record book
    ...(register === 'protections' && {
      ROZHODNUTI: asList((row as Product).ROZHODNUTI).map(({ REG_CISLO: _, ...decision }) => decision),
    }),
  }
}

/** Files that could not be read, so that each is complained of once. */
const spoilt = new Set<string>()

/** Says anew how entries are marked, so that what was filled in before is marked so too. */
const MARKED = ' marked 2'

interface NewFile {
  register: string
  file: string
  isFull: boolean
  state: string
}

/** What each register is to be filled from, unless it has been. */
function newFiles(): NewFile[] {
  return Object.keys(registerFiles).flatMap(register => {
    const file = fileOf(register)
    const { mtimeMs, size } = statSync(file)
    const isFull = file === registerPath(register)
    const isMarked = !isFull && register in nameOf && settings.registers !== 'sample'
    const state = `${file} ${mtimeMs} ${size}${isMarked ? MARKED : ''}`
    return spoilt.has(state) || Filled.findOne(register)?.state === state ? [] : [{ register, file, isFull, state }]
  })
}

const remember = ({ register, state }: NewFile) =>
  Filled.update({ _id: register }, { $set: { state } }, { upsert: true })

function complain({ file, state }: NewFile, error: unknown): void {
  spoilt.add(state)
  console.error(`The register file ${file} can't be used:`, error)
}

function fillFromShort(given: NewFile): void {
  const { register, file, state } = given
  const { fills, entry } = registerFiles[register]!
  const rows = JSON.parse(readFileSync(file, 'utf8')) as Row[]
  const shown = state.endsWith(MARKED) ? rows.map(row => marked(register, row)) : rows
  replaceRegister(fills, shown.map(entry) as Document[])
  remember(given)
}

/** The longest register takes many seconds, in which everybody else goes on working. */
async function fillFromFull(given: NewFile): Promise<void> {
  const { fills, entry } = registerFiles[given.register]!
  const { take, drop } = replacement(fills)
  for await (const rows of portionsOf(given.file)) {
    take(rows.map(entry) as Document[])
    await turn()
  }
  for (const _ of drop()) await turn()
  remember(given)
}

let filling: Promise<void> | undefined

/** Fills the registers whose files are new: from the short lists at once, from full ones little by little. */
export async function refreshRegisters(): Promise<void> {
  for (const given of newFiles().filter(({ isFull }) => !isFull))
    try {
      fillFromShort(given)
    } catch (error) {
      complain(given, error)
    }
  filling ??= fillFull().finally(() => (filling = undefined))
  await filling
}

async function fillFull(): Promise<void> {
  for (const given of newFiles().filter(({ isFull }) => isFull))
    await fillFromFull(given).catch((error: unknown) => complain(given, error))
}

sample('registers', [], refreshRegisters)
atStart(refreshRegisters)
// a newer list may be put into the folder at any time
schedule('* * * * *', refreshRegisters)

atStart(fetchRegisters)
schedule('20 3 * * *', fetchRegisters)
