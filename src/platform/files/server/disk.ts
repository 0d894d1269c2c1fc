import { statfsSync } from 'node:fs'
import { Failure } from '../../methods/failure.ts'
import { settings } from '../../settings/server/settings.ts'

/** Milliseconds in which nobody fills what is kept free. */
const PAUSE = 2000
let free = Infinity
let looked = 0

export function freeMegabytes(): number {
  if (Date.now() - looked < PAUSE) return free
  looked = Date.now()
  const before = free
  free = freeNow()
  const least = settings.freeDiskMegabytes
  if (free < least && before >= least)
    console.error(`Nobody can add anything: the disk has less than ${least} MB free.`)
  return free
}

function freeNow(): number {
  try {
    const { blocks, bavail, bsize } = statfsSync(settings.dataDir)
    // some disks don't tell
    return blocks ? (bavail * bsize) / 1024 / 1024 : Infinity
  } catch {
    return Infinity // all is kept in memory
  }
}

/** What is kept free is for the database: without room it could not even delete. */
export const isDiskFull = (coming = 0): boolean => freeMegabytes() - coming / 1024 / 1024 < settings.freeDiskMegabytes

/** Before somebody's file is stored, or what his devices tell. */
export function mustHaveDisk(coming = 0): void {
  if (isDiskFull(coming)) throw diskFull()
}

/** Before a piece is written: of many uploads at once each would find the same room, until the disk is looked at anew. */
export function takeDisk(bytes: number): void {
  mustHaveDisk(bytes)
  free -= bytes / 1024 / 1024
}

export const diskFull = (): Failure => new Failure(507, 'common.diskFull')
