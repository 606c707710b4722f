/*
 * Strips sign-in secrets from error reports and breadcrumbs by changing the given objects in
 * place. Entries whose key the shared key rules recognise are deleted, other strings lose only the
 * sensitive parameters of a query inside them, and other values stay as they are, so nested
 * objects are not searched.
 */
import { asRecords, isRecord, type JsonRecord } from '#lib/values.ts';
import { isSensitiveAuthQueryKey, redactSensitiveQueryString, scrubSensitiveSearch } from './sensitive-keys.ts';

function redactText(record: JsonRecord, key: string): void {
  const value = record[key];
  if (typeof value === 'string') record[key] = redactSensitiveQueryString(value);
}

function redactSensitiveRecord(record: unknown): void {
  if (!isRecord(record)) return;
  for (const key of Object.keys(record)) {
    if (isSensitiveAuthQueryKey(key)) delete record[key];
    else redactText(record, key);
  }
}

/** Changes the breadcrumb in place. */
export function redactObservabilityBreadcrumb<T>(breadcrumb: T): T {
  if (!isRecord(breadcrumb)) return breadcrumb;
  redactText(breadcrumb, 'message');
  redactSensitiveRecord(breadcrumb.data);
  return breadcrumb;
}

/** Takes passcodes, phone numbers and outlet lists out of an error report, in place. */
export function redactObservabilityEvent<T>(event: T): T {
  if (!isRecord(event)) return event;
  const { request } = event;
  if (isRecord(request)) {
    redactText(request, 'url');
    redactSensitiveRecord(request.headers);
    if (typeof request.query_string === 'string') {
      // scrubSensitiveSearch puts a question mark before what is left, and slice drops it again:
      // `phone=2&a=b` becomes `?a=b`, then `a=b`.
      request.query_string = scrubSensitiveSearch(request.query_string).search.slice(1);
    }
  }
  redactSensitiveRecord(event.extra);
  redactSensitiveRecord(event.tags);
  redactText(event, 'transaction');
  asRecords(event.breadcrumbs).forEach(redactObservabilityBreadcrumb);
  return event;
}
