// Starts the program for whoever is signed in. What only the farm's pages need is asked for once the program is here:
// side by side over a weak line both would arrive last. But it is asked for before the program runs, since a slow phone
// is busy with that for as long as the line takes to answer.
const link = document.createElement('link')
link.onload = link.onerror = () => {
  for (const later of document.querySelectorAll('link[data-then]')) later.rel = later.dataset.then
  const program = document.createElement('script')
  program.type = 'module'
  program.crossOrigin = ''
  program.src = link.href
  document.head.append(program)
}
// the browser has asked for it already, and tells here that it has come
link.rel = 'modulepreload'
link.crossOrigin = ''
link.href = document.querySelector('link[data-program]').href
document.head.append(link)
