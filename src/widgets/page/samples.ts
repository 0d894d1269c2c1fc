/** Small files that need no server. */
export const samplePicture =
  'data:image/svg+xml,' +
  encodeURIComponent(
    '<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="1000"><rect width="1600" height="1000" fill="#cfe3f0"/><path d="M0 620Q500 480 1600 600V1000H0Z" fill="#7f9a3b"/><path d="M300 1000L760 575H860L1100 1000Z" fill="#e3c44a"/></svg>',
  )

const objects = [
  '<</Type/Catalog/Pages 2 0 R>>',
  '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>',
  ...[1, 2].map(
    () =>
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 420 595]/Contents 5 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>',
  ),
  '<</Length 48>>stream\nBT /F 24 Tf 60 500 Td (Protokol o setbe) Tj ET\nendstream',
]
let file = '%PDF-1.4\n'
const places = objects.map((object, i) => {
  const place = String(file.length).padStart(10, '0')
  file += `${i + 1} 0 obj\n${object}\nendobj\n`
  return `${place} 00000 n \n`
})
const table = `xref\n0 6\n0000000000 65535 f \n${places.join('')}trailer\n<</Root 1 0 R/Size 6>>\nstartxref\n${file.length}\n%%EOF`
export const samplePdf = URL.createObjectURL(new Blob([file, table], { type: 'application/pdf' }))
