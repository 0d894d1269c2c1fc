/*
 * Answers each request for a field's last activity with null, whatever the field.
 */
import { answer } from '../../platform/server.ts'
import { getLastActivityOfField } from '../data/awaited.ts'

answer(getLastActivityOfField, () => null)
