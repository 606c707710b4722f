import { isDbBusyError } from '#db/errors.ts';

export const OUTLET_OPEN_BUSY_HINT =
  'This device is still finishing a save. We reset the local connection — tap the outlet again. Your outlets are on the server.';

/** For the sign-in and the list after it, which say "store". */
export const STORE_OPEN_BUSY_HINT =
  'This device is still finishing a save. We reset the local connection — tap the store again. Your outlets are on the server.';

export function outletOpenFailure(error: unknown): { message: string; isBusy: boolean } {
  if (isDbBusyError(error)) return { message: OUTLET_OPEN_BUSY_HINT, isBusy: true };
  return { message: error instanceof Error ? error.message : 'Could not open outlet', isBusy: false };
}
