// npm run backup FOLDER: copies all that is stored, also while the program runs. DATA_DIR=FOLDER starts it on the copy.
import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { backup, DatabaseSync } from 'node:sqlite'
import { settings } from '../src/platform/settings/server/settings.ts'

const DATABASES = ['orvana.db', 'series.db']
/** Copied file by file, a database that is written to meanwhile may be damaged; and half an upload is of no use. */
const LEFT_OUT = /^((orvana|series)\.db.*|files[\\/]coming([\\/].*)?)$/

/** Copies what the copy lacks, or has from before it was changed. */
function copyFiles(from: string, to: string, since: number): void {
  for (const name of readdirSync(from, { recursive: true, encoding: 'utf8' })) {
    const [file, copy] = [join(from, name), join(to, name)]
    // a file may be deleted at this very moment
    const found = statSync(file, { throwIfNoEntry: false })
    if (!found?.isFile() || LEFT_OUT.test(name) || (existsSync(copy) && found.mtimeMs < since)) continue
    mkdirSync(dirname(copy), { recursive: true })
    try {
      copyFileSync(file, copy)
    } catch (fault) {
      if (existsSync(file)) throw fault
    }
  }
}

/** The copy gets its name once it is whole. */
export async function backUp(from: string, to: string): Promise<void> {
  if (existsSync(to)) throw new Error(`${to} is there already. Name a new folder for each backup.`)
  const half = `${to}.unfinished`
  rmSync(half, { recursive: true, force: true })
  mkdirSync(half, { recursive: true, mode: 0o700 })
  const begun = Date.now()
  copyFiles(from, half, begun)
  for (const name of DATABASES) {
    const database = new DatabaseSync(join(from, name), { readOnly: true, timeout: 5000 })
    // in one go: it would begin anew with each write that comes between
    await backup(database, join(half, name), { rate: 2 ** 31 - 1 })
    database.close()
  }
  // what the records speak of that were written meanwhile
  copyFiles(from, half, begun)
  renameSync(half, to)
}

if (import.meta.main) {
  const folder = process.argv[2]
  if (!folder) {
    console.error('Name a new folder for the copy: npm run backup FOLDER')
    process.exit(1)
  }
  // npm changes to the program's own folder
  const to = resolve(process.env.INIT_CWD ?? '', folder)
  await backUp(settings.dataDir, to).catch((fault: unknown) => {
    console.error('The backup failed:', (fault as Error).message)
    process.exit(1)
  })
  console.log(`All that is stored has been copied to ${to}`)
}
