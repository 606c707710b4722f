import { UserError } from '#lib/user-error.ts';

export interface OfflinePasscodeChoice {
  memberId: string;
  store: { id: string; name: string };
  user: { id: string; username: string };
  role: string;
}

/** Its message is for the user. Only "invalid" counts towards the lockout. */
export class OfflinePasscodeError extends UserError {
  override name = 'OfflinePasscodeError';
  readonly code: 'not-found' | 'invalid' | 'locked' | 'ambiguous';
  /** With "ambiguous": the outlets that the passcode fits. */
  readonly choices?: OfflinePasscodeChoice[];
  /** With "locked". */
  readonly retryAfterMs?: number;

  constructor(
    message: string,
    code: OfflinePasscodeError['code'],
    details: Pick<OfflinePasscodeError, 'choices' | 'retryAfterMs'> = {},
  ) {
    super(message);
    this.code = code;
    this.choices = details.choices;
    this.retryAfterMs = details.retryAfterMs;
  }
}
