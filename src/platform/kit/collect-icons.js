// Draws the icons that the program names: node src/platform/kit/collect-icons.js [NAME …]
// The whole icon font weighs 170 KB and shows raw words until it has arrived; the outlines of the icons in use are a
// fraction of that. Every quoted icon name in the sources joins those drawn already in browser/icons.json.
import * as fontkit from 'fontkit'
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import process from 'node:process'

const root = join(import.meta.dirname, '..', '..', '..')
const target = join(import.meta.dirname, 'browser', 'icons.json')
const firstTarget = join(import.meta.dirname, 'browser', 'first-icons.json')
const frameTarget = join(import.meta.dirname, 'browser', 'frame-icons.json')
/** Those that the sign-in page and every field need; the page starts with them and fetches the others when asked. */
const first = new Set(
  'arrow_drop_down cancel check check_circle close error info visibility visibility_off warning'.split(' '),
)
/** Those of the frame and of the pages that the program opens with come with the frame. */
const frame = new Set(
  'add archive arrow_upward check_box check_box_outline_blank menu priority_high unfold_more chevron_left chevron_right cloud_download delete description event filter_list keyboard_arrow_down library_add_check local_gas_station map more_vert near_me pending_actions person pets print real_estate_agent savings schedule search settings sticky_note_2 view_list view_module view_quilt'.split(
    ' ',
  ),
)
const font = fontkit.openSync(join(root, 'node_modules/material-icons/iconfont/material-icons-round.woff'))

const names = new Set([
  ...first,
  ...frame,
  ...Object.keys(JSON.parse(readFileSync(target, 'utf8'))),
  ...process.argv.slice(2),
])
for (const file of globSync('src/**/*.{ts,vue}', { cwd: root })) {
  const source = readFileSync(join(root, file), 'utf8')
  for (const [, name] of source.matchAll(/["'>`]\s*([a-z0-9_]{2,40})(?=\s*["'<`])/g)) names.add(name)
}

const icons = [...names].sort().flatMap(name => {
  const { glyphs } = font.layout(name) // an icon's name is a ligature: one glyph in place of its letters
  return glyphs.length === 1 ? [{ name, line: `  "${name}": "${outline(glyphs[0])}"` }] : []
})
for (const [file, holds] of [
  [firstTarget, name => first.has(name)],
  [frameTarget, name => frame.has(name)],
  // pages for strangers have no frame
  [target, name => !first.has(name)],
]) {
  const lines = icons.filter(({ name }) => holds(name)).map(({ line }) => line)
  writeFileSync(file, `{\n${lines.join(',\n')}\n}\n`)
}
process.stdout.write(`${icons.length} icons\n`)

/** A short SVG path in a box of 256 by 256: steps from point to point; fonts count upwards, pages downwards. */
function outline(glyph) {
  let [x, y] = [0, 0]
  let [startX, startY] = [0, 0]
  return glyph.path.commands
    .map(({ command, args }) => {
      if (command === 'closePath') {
        ;[x, y] = [startX, startY]
        return 'z'
      }
      const points = args.map((v, i) => Math.round((i % 2 ? 512 - v : v) / 2))
      const steps = points.map((v, i) => v - (i % 2 ? y : x))
      ;[x, y] = points.slice(-2)
      if (command === 'lineTo')
        return steps[1] === 0 ? `h${steps[0]}` : steps[0] === 0 ? `v${steps[1]}` : write('l', steps)
      if (command === 'bezierCurveTo') return write('c', steps)
      if (command === 'quadraticCurveTo') return write('q', steps)
      ;[startX, startY] = points
      return write('M', points)
    })
    .join('')
}

function write(letter, numbers) {
  return letter + numbers.join(' ').replaceAll(' -', '-')
}
