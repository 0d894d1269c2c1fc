import { FieldsApi } from '../../fields/data/fields.ts'
import { waitingChanges } from '../../platform/browser.ts'
import type { FieldOnMap } from './screen.ts'

type Drawn = Pick<FieldOnMap, 'name' | 'polygon' | 'size'>

const sentBy = ({ name }: { name: string }): (Drawn & { _id?: string })[] =>
  waitingChanges()
    .filter(({ method }) => method === name)
    .map(({ params }) => params[0] as Drawn)

/** New fields that wait for a signal, of which the map shows nothing yet. */
export const unsentFields = (): Drawn[] => sentBy(FieldsApi.createDrawnField)

/** The outline that somebody has given a field here, and that the server may not know yet. */
export const unsentOutline = (fieldId: string): FieldOnMap['polygon'] =>
  sentBy(FieldsApi.updateFieldGeometryPath)
    .filter(({ _id }) => _id === fieldId)
    .at(-1)?.polygon
