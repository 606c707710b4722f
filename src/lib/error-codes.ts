import { UserError } from './user-error.ts';
import { isRecord } from './values.ts';

/** An error that the program itself must know again: it asks for the code, as somebody will reword the message. */
export const codedError = (code: string, message: string, options?: ErrorOptions): UserError =>
  Object.assign(new UserError(message, options), { code });

/** Also of a refusal of the cloud. */
export const hasErrorCode = (error: unknown, code: string): boolean => isRecord(error) && error.code === code;
