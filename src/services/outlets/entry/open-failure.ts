import { isDatabaseFaultError, isDbBusyError } from '#db/errors.ts';
import { errorMessage } from '#lib/values.ts';

export const OUTLET_OPEN_BUSY_HINT =
  'This device is still finishing a save. We reset the local connection — tap the outlet again. Your outlets are on the server.';

/** For the sign-in and the list after it, which say "store". */
export const STORE_OPEN_BUSY_HINT =
  'This device is still finishing a save. We reset the local connection — tap the store again. Your outlets are on the server.';

/** Why an outlet did not open, for the person who wants to sell in it. */
export function openFailureText(error: unknown, fallback?: string): string {
  return isDatabaseFaultError(error)
    ? 'The outlet could not be saved on this device. Try again, and ask support if it goes on.'
    : errorMessage(error, fallback);
}

export function outletOpenFailure(error: unknown): { message: string; isBusy: boolean } {
  if (isDbBusyError(error)) return { message: OUTLET_OPEN_BUSY_HINT, isBusy: true };
  return { message: openFailureText(error, 'Could not open outlet'), isBusy: false };
}
