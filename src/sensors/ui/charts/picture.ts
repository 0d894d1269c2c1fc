/** Twice as fine as on the screen, so that it can be printed. */
const SCALE = 2
/** Above the chart, for its title. */
const HEAD = 36

/** A drawn chart under its title, as a picture that any program opens. */
export async function pictureOf(drawing: string, title: string): Promise<Blob> {
  const image = new Image()
  image.src = drawing
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = image.width * SCALE
  canvas.height = (image.height + HEAD) * SCALE
  const pen = canvas.getContext('2d')!
  pen.scale(SCALE, SCALE)
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.fillStyle = '#23201b'
  pen.font = '600 16px Inter, system-ui, sans-serif'
  pen.fillText(title, 8, 24)
  pen.drawImage(image, 0, HEAD)
  return new Promise((resolve, reject) =>
    canvas.toBlob(blob => (blob ? resolve(blob) : reject(new Error('The chart could not be drawn'))), 'image/png'),
  )
}
