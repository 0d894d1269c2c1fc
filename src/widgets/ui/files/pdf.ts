import type { PDFDocumentLoadingTask } from 'pdfjs-dist'

/** The PDF renderer weighs more than any page, so it comes with the first document. */
async function renderer() {
  const [pdf, worker] = await Promise.all([import('pdfjs-dist'), import('pdfjs-dist/build/pdf.worker.min.mjs?url')])
  pdf.GlobalWorkerOptions.workerSrc = worker.default
  return pdf
}

/** Draws documents into an element, one at a time: a newer drawing overtakes those under way. */
export function pdfDrawer() {
  let task: PDFDocumentLoadingTask | undefined
  let turn = 0

  function release() {
    turn++
    void task?.destroy()
    task = undefined
  }

  /** Puts a canvas for every page into the view. Gives false when something newer has overtaken it. */
  async function draw(url: string, view: HTMLElement, scale: number): Promise<boolean> {
    release()
    const mine = turn
    const overtaken = () => mine !== turn
    const pdf = await renderer()
    if (overtaken()) return false
    task = pdf.getDocument({ url })
    const file = await task.promise.catch(error => {
      if (!overtaken()) throw error
    })
    if (!file || overtaken()) return false

    const canvases = Array.from({ length: file.numPages }, () => document.createElement('canvas'))
    canvases.forEach(canvas => (canvas.className = 'pdf-page-canvas'))
    view.replaceChildren(...canvases)
    void Promise.all(
      canvases.map(async (canvas, i) => {
        const page = await file.getPage(i + 1)
        const viewport = page.getViewport({ scale })
        canvas.width = viewport.width
        canvas.height = viewport.height
        await page.render({ canvas, viewport }).promise
      }),
    ).catch((error: unknown) => !overtaken() && console.error(error))
    return true
  }

  return { draw, release }
}
