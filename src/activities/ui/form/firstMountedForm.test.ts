import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { useOnlyForm } from './firstMountedForm.ts'

test('of a page and a dialog over it one shows the form, and the other once it is alone', () => {
  const [page, dialog] = [effectScope(), effectScope()]
  const [onPage, inDialog] = [page.run(useOnlyForm)!, dialog.run(useOnlyForm)!]
  expect([onPage(), inDialog()]).toEqual([true, false])
  page.stop()
  expect(inDialog()).toBe(true)
  dialog.stop()
})
