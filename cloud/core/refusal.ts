import type { JsonRecord } from '#lib/values.ts';

/** A request or an operation that the cloud turns down. The message is a sentence for the user. */
export class Refusal extends Error {
  readonly status: number;
  readonly details: JsonRecord;
  readonly headers: Record<string, string>;

  constructor(status: number, message: string, details: JsonRecord = {}, headers: Record<string, string> = {}) {
    super(message);
    this.status = status;
    this.details = details;
    this.headers = headers;
  }

  get body(): JsonRecord {
    return { error: this.message, ...this.details };
  }
}

/** A refusal that does not take back what was written before it. */
export class RecordedRefusal extends Refusal {}

export const CLOUD_FAULT = 'Something went wrong in the cloud. Please try again.';

export const invalid = (field: string, sentence: string): Refusal =>
  new Refusal(400, sentence, { errors: { [field]: sentence } });

export const conflict = (sentence: string, code?: string, details: JsonRecord = {}): Refusal =>
  new Refusal(409, sentence, { code, ...details });

export const tooSoon = (sentence: string, waitMs: number): Refusal =>
  new Refusal(429, sentence, {}, { 'Retry-After': String(Math.ceil(waitMs / 1000)) });

/** The record, unless it is missing or deleted. */
export function found<T extends object>(record: T | null | undefined | false, name: string): T {
  if (!record || ('deleted_at' in record && record.deleted_at)) throw new Refusal(404, `${name} not found.`);
  return record;
}
