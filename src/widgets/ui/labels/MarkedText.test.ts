/*
 * Renders texts through MarkedText to HTML and compares the whole result, so a mark that is
 * dropped, kept as text or closed at the end shows up in the row that covers it.
 */
import { renderToString } from 'vue/server-renderer'
import { h } from 'vue'
import { expect, test } from 'vitest'
import { MarkedText } from './MarkedText.ts'

test.each([
  ['Pole <b>Za humny</b> je uložené.<br>Děkujeme', 'Pole <b>Za humny</b> je uložené.<br>Děkujeme'],
  ['<a href="/pole/1">Pole</a>', '<a href="/pole/1">Pole</a>'],
  ['<a href="javascript:alert(1)">Pole</a>', '<span>Pole</span>'],
  ['<a href="//jinam.cz">Pole</a>', '<span>Pole</span>'],
  ['<img src=x onerror=alert(1)>', '&lt;img src=x onerror=alert(1)&gt;'],
  ['<b onclick="x()">Pole', '&lt;b onclick=&quot;x()&quot;&gt;Pole'],
  ['&lt;b&gt; &amp; spol.', '&lt;b&gt; &amp; spol.'],
  ['<b>nezavřené', '<b>nezavřené</b>'],
])('%s', async (text, drawn) => {
  const html = await renderToString(h(MarkedText, { text }))
  // Vue puts these comments around a list of nodes without a common parent.
  expect(html.replaceAll('<!--[-->', '').replaceAll('<!--]-->', '')).toBe(drawn)
})
