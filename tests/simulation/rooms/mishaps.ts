// What goes wrong on a day, and what people do about it.
import { reportOf } from '#lib/attempt.ts';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#lib/time.ts';
import { decideReviews } from '../closing.ts';
import { FAULTS } from '../line.ts';
import { STAFF } from '../picks.ts';
import type { Happening, Room } from '../room.ts';
import type { Shop } from '../shop.ts';
import type { Till } from '../till.ts';

/** Work that may fail on a bad line, as it may for a person. */
function tryTo({ time }: Shop, till: Till, what: string, work: Promise<unknown>): void {
  time.note(till.name, what);
  work.catch((error) => time.note(till.name, `${what}: ${reportOf(error)}`));
}

const happenings: Record<string, Happening> = {
  fault({ time }, till, dice) {
    const [fault, times, onlyPushes] = [dice.pick(FAULTS), dice.pick([1, 1, 2, 3, 8]), dice.chance(0.6)];
    time.note(till.name, `line: ${fault} × ${times}${onlyPushes ? ' for pushes' : ''}`);
    till.line.expect(fault, { times, onlyPushes });
  },
  'offline or back'({ time }, till) {
    time.note(till.name, till.line.isUp ? 'goes offline' : 'is back online');
    till.setOnline(!till.line.isUp);
  },
  /** What connects the whole shop, or a mast nearby. */
  'everybody offline or back'({ time, tills }, till) {
    const isBack = !till.line.isUp;
    time.note('-', isBack ? 'everybody is back online' : 'everybody goes offline');
    for (const each of tills) each.setOnline(isBack);
  },
  'killed page': (shop, till) => shop.reload(till),
  /** A disk that had said "written" too early, or somebody who restores a copy. What is unsent has a backup beside it. */
  async 'older file'(shop, till) {
    await shop.everybodyDone();
    const unsent = await till.unsentMarks();
    if (!unsent) return;
    if (!till.hasCopy) return till.copyFile();
    if (!till.hasBackupOf(unsent)) return;
    shop.time.note(till.name, 'finds its file as it was before');
    await shop.putCopyBack(till);
    await shop.everybodyDone();
  },
  /** Mostly right, be it in two steps. Its page has to see each, or nothing could tell. */
  async 'clock set'(shop, till, dice) {
    await shop.everybodyDone();
    const minutes = dice.between(-20, 20);
    for (const ahead of dice.pick([[0], [0], [minutes, 0], [minutes]])) {
      const byMs = ahead * MINUTE_MS - till.skewMs;
      if (byMs === 0) continue;
      shop.time.note(till.name, `has its clock set by ${byMs / MINUTE_MS} minutes, to be ${ahead} ahead`);
      till.setClockBack(-byMs);
      await shop.time.pass(SECOND_MS);
    }
  },
  /** As after a cut, where the clock's battery is flat. What waits from before that could be dated by nothing. */
  async 'started with a wrong clock'(shop, till, dice) {
    if (till.line.isUp) return;
    await shop.everybodyDone();
    if (till.isRecovering || (await till.unsentMarks())?.length !== 0) return;
    const minutes = dice.pick([-180, -1, 1, 12, 45]);
    // An error of a minute passes for a slow line, so what was sent before could not be dated if it had to come again.
    if (Math.abs(minutes) === 1) shop.backup.drop();
    await shop.reload(till, () => {
      shop.time.note(till.name, `has its clock ${minutes} minutes further back`);
      till.setClockBackUnseen(minutes * MINUTE_MS);
    });
  },
  async 'page killed in mid-cycle'(shop, till, dice) {
    tryTo(shop, till, 'presses sync', till.page.triggerForegroundSync());
    await shop.time.pass(dice.between(0, 900));
    await shop.reload(till);
  },
  /** Seldom, because every till then downloads its outlet. */
  'feed forgotten'({ time, cloud: { cloud } }, _till, dice) {
    if (!dice.chance(0.3)) return;
    time.note('cloud', 'forgets its feed');
    cloud.log.expireAllCursors(time.now);
  },
  /** A disk has failed there. A till that has lost writes itself may have been the only other one to know of them. */
  'cloud set back'({ time, backup, tills }, _till, dice) {
    if (tills.some((till) => till.wasPutBack)) return;
    if (dice.chance(0.5) && backup.putBack()) {
      time.note('cloud', 'comes back from its backup');
      for (const till of tills) till.forgetCopy();
    } else backup.make();
  },
  /** Long enough for tokens to run out, and for a till to refuse sales until it has synced. */
  async 'closed for a while'(shop, _till, dice) {
    if (dice.chance(0.3)) await shop.closeFor(dice.pick([2, 14, 30]) * HOUR_MS);
  },
  async 'change of shift'(shop, till, dice) {
    await shop.everybodyDone();
    await shop.time.finish(till.changeHands(dice.pick(STAFF[till.outlet])));
    shop.time.note(till.name, `is ${till.person}'s now`);
  },
  'press on sync': (shop, till) => tryTo(shop, till, 'presses sync', till.page.triggerForegroundSync()),
  download(shop, till, dice) {
    const options = { force: true, skipPreSync: dice.chance(0.5) };
    tryTo(shop, till, 'downloads the outlet', till.page.downloadAndBootstrapStore(till.storeId, options));
  },
  /** The page may stand open for a while before somebody presses a button on it. */
  review(shop, till, dice) {
    const waitMs = dice.pick([0, 0, 300, 20 * SECOND_MS]);
    const thinking = () => new Promise((resolve) => shop.time.after(waitMs, () => resolve(null)));
    tryTo(shop, till, 'looks at Review', decideReviews(till, thinking));
  },
};

export const mishaps: Room = { isAlwaysThere: true, happenings };
