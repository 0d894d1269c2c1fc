/*
 * Builds the markup strings for the map's windows, one kind for a field and one for a position
 * sent by a machine. For a field, the last activity is first turned into finished markup, then
 * joined with the name, size, land codes and extra lines in one div. Nothing is kept between
 * calls.
 */
import { toLocaleFixed } from '../../core/data/numbers.ts'
import type { Field } from '../../fields/data/fields.ts'
import { pathFor } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { writeDate } from '../../core/data/dates.ts'
import { writeNumber } from '../../core/data/numbers.ts'
import { escapeMarkup } from './textIcons.ts'

interface LastActivity {
  from_date: Date | string
  activity_type: string
}
/** A position that a machine has sent. */
export interface LoggerRecord {
  local_date?: Date | string | null
  speed?: number | string | null
  lat?: number
  lng?: number
}
type More = readonly (string | number | null | undefined)[]

/** What the windows of the map say, as markup. Texts of stored records are escaped. */
export const MapComponents = {
  createFieldWindowContent(field: Field, lastActivity?: LastActivity | null, ...more: More): string {
    const activity = lastActivity
      ? `<small class="muted">Poslední aktivita</small><br>${writeDate(new Date(lastActivity.from_date), 'dd.MM.yyyy')}` +
        ` - ${escapeMarkup(t(lastActivity.activity_type).toLowerCase())}`
      : ''
    return MapComponents.createFieldInfo(field, pathFor('Field_edit_page', { id: field._id }), activity, ...more)
  },

  /** For windows that write their content when they open. */
  createFieldWindowContentFunc(field: Field, lastActivity?: LastActivity | null, ...more: More): () => string {
    // Field and activity are held by reference, so changes made to these objects before the window
    // opens show up in its text.
    return () => MapComponents.createFieldWindowContent(field, lastActivity, ...more)
  },

  /** `more` are lines of their own below the field's. */
  createFieldInfo(field: Field, address: string, lastActivity: string, ...more: More): string {
    const { name, size, land_area } = field
    const title = escapeMarkup(name || t('packages.ui-map-lib.controls.FieldControls.noName'))
    // Null, undefined and empty entries give no line. The number 0 in `more` does give one, since
    // it has become the text "0" before the filter runs.
    const lines = [
      size ? `${toLocaleFixed(size, 4)} ha` : '',
      [land_area?.ZKOD, land_area?.CTVEREC].filter(Boolean).join(' '),
      ...more.map(value => String(value ?? '')),
    ]
    const told = lines.filter(Boolean).map(line => `<p>${escapeMarkup(line)}</p>`)
    const heading = `<h3><a class="orv-map-link" href="${escapeMarkup(address)}">${title}</a></h3>`
    return `<div class="orv-map-window">${heading}${told.join('')}${lastActivity}</div>`
  },

  /** Nothing when the record says nothing. */
  createRecordInfo(record?: LoggerRecord | null): string | undefined {
    if (!record?.local_date) return undefined
    // A decimal comma is accepted: "7,5" becomes 7.5. An empty or missing speed is turned into
    // NaN, because Number('') is 0 and would show a standstill that was not recorded. A recorded 0
    // is still shown.
    const speed = Number(String(record.speed ?? '').replace(',', '.') || NaN)
    const told = Number.isFinite(speed) ? `<p>${writeNumber(speed, 1, 0)} km/h</p>` : ''
    return `<div class="orv-map-window"><b>${writeDate(new Date(record.local_date), 'dd.MM.yyyy HH:mm:ss')}</b>${told}</div>`
  },
}
