import { seededUuid } from '#lib/seeded-ids.ts';
import type { ApiHeaders } from './api-request.ts';

/** For a `POST` that makes a record: a second press after a lost answer gets the first one, and makes no second. */
export const oncePerForm = (formId: string, body: object): ApiHeaders => ({
  'Idempotency-Key': seededUuid(formId + JSON.stringify(body)),
});
