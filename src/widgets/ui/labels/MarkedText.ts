/*
 * Turns a text with a few marks into Vue nodes. One pattern finds the marks, drawMarks nests them
 * with a stack, and MarkedText then makes line breaks of the newlines in the outermost strings.
 * Whatever the pattern doesn't match is passed on as a string, which Vue escapes.
 */
import { h, type FunctionalComponent, type VNode } from 'vue'

type Piece = VNode | string

const marks = /<(\/?)(br|b|strong|i|em|a)(?:\s+href=["']([^"'<>]*)["'][^<>]*)?\s*\/?>/gi
const entities: Record<string, string> = { nbsp: '\u00a0', lt: '<', gt: '>', quot: '"', '#39': "'", amp: '&' }
/**
 * One pass only, so what was escaped twice is undone once: &amp;lt; becomes &lt; and not <.
 */
const plain = (text: string) => text.replace(/&(nbsp|lt|gt|quot|#39|amp);/g, (_, name: string) => entities[name]!)
const isSafe = (address: string) => /^(https?:|mailto:|tel:|\/(?!\/)|#)/i.test(address)

/**
 * Texts carry line breaks, bold, italics and links, and names that somebody else typed. These few marks are drawn;
 * whatever else looks like markup is shown as it was written.
 */
function drawMarks(text: string): Piece[] {
  // The first level stands for the text itself and is never closed; its pieces are the result.
  const levels: { tag: string; href?: string; inside: Piece[] }[] = [{ tag: '', inside: [] }]
  const here = () => levels.at(-1)!
  const close = () => {
    const { tag, href, inside } = levels.pop()!
    const abroad = href && /^http/i.test(href) ? { target: '_blank', rel: 'noopener noreferrer' } : {}
    here().inside.push(h(tag, href === undefined ? {} : { href, ...abroad }, inside))
  }

  let from = 0
  // A closing mark counts only for the innermost open one. In <b><i>x</b> it is dropped, and both
  // end with the text.
  for (const found of text.matchAll(marks)) {
    const [whole, slash, name, address = ''] = found
    const tag = name!.toLowerCase()
    here().inside.push(plain(text.slice(from, found.index)))
    from = found.index + whole.length
    if (tag === 'br') here().inside.push(h('br'))
    else if (!slash)
      levels.push(
        tag === 'a' && isSafe(address)
          ? { tag, href: address, inside: [] }
          : { tag: tag === 'a' ? 'span' : tag, inside: [] },
      )
    else if (here().tag === tag || (tag === 'a' && here().tag === 'span')) close()
  }
  here().inside.push(plain(text.slice(from)))
  while (levels.length > 1) close()
  return levels[0]!.inside
}

export const MarkedText: FunctionalComponent<{ text?: string }> = ({ text }) =>
  drawMarks(text ?? '').flatMap(piece =>
    typeof piece === 'string' ? piece.split('\n').flatMap((line, i) => (i ? [h('br'), line] : [line])) : [piece],
  )
MarkedText.props = ['text']
