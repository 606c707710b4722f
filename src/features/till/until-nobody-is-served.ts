import { sleep } from '#lib/async.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { isPendingSaleGuardActive } from '#services/till/session/pending-sale.ts';
import { hasOpenLayer, isPageHeld } from '#ui/index.ts';

const IN_USE = 'Somebody was being served all the time. Tap the button again once the sale is finished.';

/** What waits may be due today, so a till that somebody left in the middle of something is not waited for all day. */
const PATIENCE_MS = 10 * MINUTE_MS;
const LOOK_EVERY_MS = 250;

/** For what takes the till away. While something stands in front of it, `isInUse` is false, and nobody is served. */
export async function untilNobodyIsServed(isInUse: () => boolean): Promise<void> {
  const isServing = () => isPendingSaleGuardActive() || hasOpenLayer() || isPageHeld();
  for (let waited = 0; waited < PATIENCE_MS; waited += LOOK_EVERY_MS) {
    if (!isInUse() || !isServing()) return;
    await sleep(LOOK_EVERY_MS);
  }
  throw new UserError(IN_USE);
}
