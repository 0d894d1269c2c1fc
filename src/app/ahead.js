// What only the farm's pages need comes once the program itself is here: side by side over a weak line both would arrive
// last, where the program can start and sign in while the rest is still on its way.
const [program] = document.querySelectorAll('script[type=module][src]')
const first = document.createElement('link')
first.onload = first.onerror = () => {
  for (const link of document.querySelectorAll('link[data-then]')) link.rel = link.dataset.then
}
// the browser has asked for it already, and tells here that it has come, not only that it has run
first.rel = 'modulepreload'
first.crossOrigin = ''
first.href = program.src
document.head.append(first)
