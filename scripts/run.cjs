// The way in for any Node: brings the packages, then starts the rest on the Node this project is written for.
const { spawn, spawnSync } = require('node:child_process')
const { existsSync, readFileSync, writeFileSync } = require('node:fs')
const { join } = require('node:path')
const { createHash } = require('node:crypto')

const root = join(__dirname, '..')
process.chdir(root)

const [command, ...args] = process.argv.slice(2)
const wanted = createHash('sha256').update(readFileSync('package-lock.json')).digest('hex')
const mark = join('node_modules', '.installed')
// a backup needs no packages but Node, and before an update the program still runs on those that are there
const isInstalled =
  command === 'backup' ? existsSync('node_modules') : existsSync(mark) && readFileSync(mark, 'utf8') === wanted
if (!isInstalled) {
  console.log('Installing packages …')
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const install = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (install.status !== 0) {
    console.error('The packages could not be installed; see the messages above.')
    process.exit(install.status || 1)
  }
  writeFileSync(mark, wanted)
}

const run = spawn(modernNode(), [join('scripts', `${command}.ts`), ...args], {
  stdio: 'inherit',
  env: {
    ...process.env,
    TZ: 'Europe/Prague',
    NODE_NO_WARNINGS: '1',
    // the same files are compiled by each of the many processes of a test, and at every start
    NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'orvana', 'code'),
  },
})
// whoever ends this process means the program, which then closes its files before it goes
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => run.kill(signal))
// npm puts a shell between itself and us, which passes no signal on when npm is ended
const shell = process.ppid
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid !== shell && run.kill('SIGTERM'), 300)
run.on('exit', code => process.exit(code === null ? 1 : code))

function modernNode() {
  if (Number(process.versions.node.split('.')[0]) >= 24) return process.execPath
  const system = process.platform === 'win32' ? 'win' : process.platform
  const brought = join(
    root,
    'node_modules',
    `node-${system}-${process.arch}`,
    'bin',
    system === 'win' ? 'node.exe' : 'node',
  )
  if (existsSync(brought)) return brought
  console.error(
    `Node 24 is needed and ${process.version} is installed. Install it from your system's packages and start again.`,
  )
  process.exit(1)
}
