export const NOT_DONE_MESSAGE = 'That did not work. Please try again.';

/** A failure in words for whoever stands at the till. Of any other error people read only what their screen says of it. */
export class UserError extends Error {
  override name = 'UserError';
  /** What they read, where the message itself is for the log. */
  declare told?: string;
}
