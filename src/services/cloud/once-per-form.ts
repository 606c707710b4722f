import { seededUuid } from '#lib/seeded-ids.ts';
import { apiClient } from './api-client.ts';
import type { ApiHeaders } from './api-request.ts';

/** For a `POST` that makes something: a second press after a lost answer gets the first one, and makes no second. */
export const oncePerForm = (formId: string, body: object): ApiHeaders => ({
  'Idempotency-Key': seededUuid(formId + JSON.stringify(body)),
});

/** Makes the record of a form. What is corrected after a lost answer changes that record, and makes no second. */
export function createOfForm(path: string, formId: string, form: object): Promise<unknown> {
  const body = { ...form, id: formId };
  return apiClient.post(path, body, oncePerForm(formId, body));
}
