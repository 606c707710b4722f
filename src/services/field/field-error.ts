import { UserError } from '#lib/user-error.ts';

export type FieldErrorCode =
  | 'NOT_FOUND'
  | 'FORBIDDEN'
  | 'GPS_REQUIRED'
  | 'NO_OPEN_DUTY'
  | 'OPEN_DUTY_EXISTS'
  | 'UNDO_EXPIRED'
  | 'ACTIVE_VISIT_EXISTS'
  | 'VISIT_NOT_BLANK'
  | 'INVALID_ACTIVITY_TYPE'
  | 'ENDED_VISIT_ACTIVITY';

/** A refusal of field work. The message is for the user; screens branch on the code. */
export class FieldError extends UserError {
  override name = 'FieldError';
  readonly code: FieldErrorCode;

  constructor(code: FieldErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export const hasFieldCode = (error: unknown, code: FieldErrorCode): boolean =>
  error instanceof FieldError && error.code === code;
