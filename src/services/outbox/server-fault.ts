// A push can fail because the cloud's own database failed. That is no fault of the change: it is sent again for ever.
import { MINUTE_MS } from '#lib/time.ts';

export const SERVER_FAULT_COOLDOWN_MS = 10 * MINUTE_MS;

const SCHEMA_CODES = ['42P08', '42703', '42P01', '42804', '42883'];
const TRANSIENT_CODES = ['40001', '40P01', '57014', '57P01', '57P03', '53300', '08006'];
const FAULT_TEXTS = [
  'inconsistent types deduced for parameter',
  'could not determine data type of parameter',
  'column % does not exist',
  'relation % does not exist',
];
const FAULT_TEXT = new RegExp(FAULT_TEXTS.join('|').replaceAll('%', '.+'), 'i');
const CODE_IN_TEXT = new RegExp(`(?<![\\w-])(${[...SCHEMA_CODES, ...TRANSIENT_CODES].join('|')})(?![\\w-])`, 'i');

export function isServerFaultPushError(fault: { code?: string | null; error?: string | null }): boolean {
  const code = fault.code?.trim().toUpperCase() ?? '';
  return SCHEMA_CODES.includes(code) || TRANSIENT_CODES.includes(code) || FAULT_TEXT.test(fault.error ?? '');
}

/** For a cloud that writes the database's code into the sentence instead of the `code` field. */
export const namesServerFaultCode = (text: string): boolean => CODE_IN_TEXT.test(text);

export function sqlLastErrorLooksLikeServerFault(column = 'last_error'): string {
  return `(${[...FAULT_TEXTS, ...SCHEMA_CODES].map((text) => `${column} LIKE '%${text}%'`).join(' OR ')})`;
}
