// Errors on their way to another thread or window, which would get nothing of them but a text.
import { reportOf } from './attempt.ts';
import { UserError } from './user-error.ts';
import { errorMessage, isRecord } from './values.ts';

export interface FailureReport {
  message: string;
  code?: string;
  /** What people may read of it. */
  told?: string;
}

const codeOf = (error: unknown) => (isRecord(error) && typeof error.code === 'string' ? error.code : undefined);

export const failureReport = (error: unknown): FailureReport => ({
  message: reportOf(error),
  code: codeOf(error),
  told: error instanceof UserError ? errorMessage(error) : undefined,
});

/** With what there is alone: a log would print "told: undefined". */
export const reportedError = ({ message, code, told }: FailureReport): Error =>
  Object.assign(told ? new UserError(message) : new Error(message), code && { code }, told && { told });
