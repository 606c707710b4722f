import { DAY_MS } from '#lib/time.ts';

/** For how long a till keeps what the cloud has taken, for a cloud that was set back to a backup. */
export const SENT_KEPT_FOR_MS = 14 * DAY_MS;
