// Somebody repairs a till or clears its data, on whatever line there is, and the page may die at any step.
import { reportOf } from '#lib/attempt.ts';
import { MINUTE_MS, SECOND_MS } from '#lib/time.ts';
import type { Happening, Room } from '../room.ts';
import type { Shop } from '../shop.ts';
import type { Till } from '../till.ts';

/** "Clear offline data" without the file that it hands over, and without its reload. */
export const clearOfflineData = ({ page }: Till) => page.withTillAtRest('clearing', () => page.rebuildDatabase());

/** Nobody sells until the outlet is back, which takes a line that works. */
export async function openOutletAgain({ time }: Shop, till: Till): Promise<void> {
  if ((await time.finish(till.page.getLocalStoreStatus(till.storeId))).metadata) return;
  time.note(till.name, 'opens the outlet again');
  till.line.mend();
  till.setOnline(true);
  // A request that the bad line swallowed may still be waited for, and a session may have ended with it, or with a cloud
  // that was set back. The next sync then asks for the passcode.
  const open = () => till.signInIfAsked().then(() => till.page.downloadAndBootstrapStore(till.storeId));
  const aMinute = () => new Promise((resolve) => time.after(MINUTE_MS, () => resolve(null)));
  await time.finish(open().catch(() => aMinute().then(open)));
}

const wiping =
  (told: string, work: (till: Till) => Promise<unknown>): Happening =>
  async (shop, till, dice) => {
    const { time } = shop;
    await shop.everybodyDone();
    time.note(till.name, told);
    const ended = work(till).then(
      (result) => time.note(till.name, `${told}: ${JSON.stringify(result) ?? 'done'}`),
      (error) => time.note(till.name, `${told}: ${reportOf(error)}`),
    );
    if (dice.chance(0.5)) {
      await time.pass(dice.between(0, dice.pick([100, 600, 2 * SECOND_MS])));
      await shop.reload(till);
      await shop.everybodyDone();
    } else await time.finish(ended);
    await time.pass(dice.pick([0, 0, 40 * SECOND_MS]));
    await openOutletAgain(shop, till);
  };

export const repairs: Room = {
  happenings: {
    repair: wiping('repairs the device', ({ page }) => page.fixDeviceAndWait()),
    'offline data cleared': wiping('clears offline data', clearOfflineData),
  },
};
