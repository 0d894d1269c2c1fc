// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, h } from 'vue'
import { list, record } from '../../../platform/data.ts'
import { FormFrame, type FormState, useFormState } from '../../../widgets/offers.ts'
import { kit } from '../../../widgets/testing.ts'
import { RentalPaymentTermSchema } from '../../data/schemas/rentals.ts'
import PaymentRow from './PaymentRow.vue'

test('what is typed into the price of an instalment replaces the zero of a new one, and an agreed price', async () => {
  // Mounts a form with one instalment at this price and returns the part of the field's text that
  // is selected after focus.
  const selected = async (payment_price: number) => {
    const Page = defineComponent({
      setup() {
        const form = useFormState({
          schema: record({ payments: list(RentalPaymentTermSchema) }),
          document: () => ({ payments: [{ payment_price }] }),
          save: async () => {},
        })
        return () => h(FormFrame, { form: form as FormState }, () => h(PaymentRow, { path: 'payments.0' }))
      },
    })
    // jsdom focuses only elements that are in the document, hence attachTo.
    const page = mount(Page, { attachTo: document.body, global: { plugins: [kit()] } })
    await flushPromises()
    const price = page.get<HTMLInputElement>('input[inputmode=decimal]').element
    // The selection is emptied first, so whatever is selected afterwards comes from the focus.
    price.setSelectionRange(0, 0)
    price.focus()
    const chosen = price.value.slice(price.selectionStart!, price.selectionEnd!)
    page.unmount()
    return chosen
  }
  expect(await selected(0)).toBe('0')
  // The thousands are set apart by a non-breaking space, and the selection has to span it: all six
  // characters, not just the 12.
  expect(await selected(12_000)).toBe('12\u00a0000')
})
