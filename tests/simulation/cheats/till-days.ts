// Between what others send, a manager acts on it at his own till. What that told him to hand out has left the drawer, whatever
// becomes of it in the books.
import { MINUTE_MS } from '#lib/time.ts';
import { clamp, sumBy } from '#lib/values.ts';
import { movement, RICE } from '../../../cloud/testing/operations.ts';
import { shifted } from './honest-weeks.ts';
import { planDay } from './joined-day.ts';
import { beginAnew, runErrand, sync } from './managers-till.ts';
import { chancesOf } from './random-day.ts';
import { act, bookDue, db, type Errand, IN_CHARGE, ROUNDING, type Step, settle, tried, waitFor } from './shop.ts';
import { midnight, moreIn } from './weeks.ts';
import { BY_OTHERS, planDeeds } from './whole-deeds.ts';
import { DATED, EVER, linesRead, messages, openCases, standing } from './worth.ts';

/** Half a day after noon. */
const CLOSES = 0.499;

export const playTillDays = (steps: Step[]) =>
  tried(async () => {
    await beginAnew();
    let [onDay, today] = [0, midnight()];
    const [told, lines, cases] = [messages(), linesRead(), openCases()];
    /** Of days that are over, as people have read them. */
    let read = DATED.money('', today);
    const [ofDaysOver, ofToday] = [() => DATED.money('', today), () => DATED.money(today, EVER)];
    /** Handed out, and in no book. What no book expects in the drawer is soon gone. */
    let unbooked = 0;
    /** Cash goes back for a sale of somebody unknown, who may come by then. It has waited under Payment issues. */
    let isKnown = false;
    const worth = () => standing() + read + ofToday() + unbooked + DATED.cheap('', EVER) + DATED.lost('', EVER);
    const before = worth();

    let hasDone = false;

    async function send(): Promise<void> {
      await bookDue();
      const cash = () => [DATED.cash('', today), DATED.cash(today, EVER)] as const;
      const [over, open] = cash();
      await sync();
      await bookDue();
      // He may send it only once its day is over.
      const [overNow, openNow] = cash();
      const late = clamp(overNow - over, Math.min(0, unbooked), Math.max(0, unbooked));
      read += late;
      unbooked = Math.min(0, unbooked - late - (openNow - open));
      hasDone = false;
    }

    async function hear(): Promise<void> {
      await (hasDone ? send() : sync());
      isKnown ||= openCases() > cases;
    }

    async function waitUntil(day: number): Promise<void> {
      waitFor(onDay + CLOSES);
      await bookDue();
      waitFor(day);
      read += DATED.money(today, midnight());
      [onDay, today] = [day, midnight()];
      await bookDue();
    }

    for (const step of steps) {
      if (step.onDay && step.onDay > onDay) await waitUntil(step.onDay);
      if (!step.errand) {
        await act(step);
        continue;
      }
      waitFor(onDay, MINUTE_MS);
      const { did, cents } = await runErrand(step.errand, hear);
      step.deed = `The manager ${did} (syncs ${step.errand.syncs})`;
      unbooked += cents;
      hasDone = true;
      if (step.errand.syncs !== 'later') await hear();
    }
    await hear();
    await settle();
    const news = linesRead().filter((line) => !lines.includes(line));
    const isToldMore = clamp(ofDaysOver() - read, 0, sumBy(news, moreIn));
    const isShort = unbooked < -ROUNDING && !isKnown;
    return {
      isLost: isShort || before - worth() - isToldMore > ROUNDING,
      isSeen: messages() > told || openCases() > cases,
    };
  });

/** Nobody wonders that none of it are found. */
const soldOut = (): Step => {
  const left = db.number('SELECT quantity FROM inventory WHERE product_id = ?', RICE);
  return { person: 'kwabena', deed: 'sold out', rows: [movement(-left, { adjustment_type: 'damage' })] };
};

export function planTillDays(seed: number): Step[] {
  const { pick, isSo } = chancesOf(seed);
  const steps = isSo(0.7)
    ? planDeeds(seed, BY_OTHERS)
    : planDay(seed).filter(({ person }) => !IN_CHARGE.includes(person));
  // Without a network he goes by what he has heard before.
  const errands = pick<Errand['syncs'][]>(
    ['first'],
    ['meanwhile'],
    ['first', 'meanwhile'],
    ['first', 'later'],
    ['first', 'later', 'later'],
  );
  let at = 1;
  for (const [index, syncs] of errands.entries()) {
    at += pick(...Array(steps.length - at + 1).keys());
    steps.splice(at++, 0, { person: 'kwabena', deed: 'The manager', errand: { seed: seed + index, syncs } });
  }
  let onDay = 0;
  const days = steps.map((step) => {
    if (isSo(0.2)) onDay += pick(1, 1, 4);
    return { ...shifted(step, onDay), onDay };
  });
  return isSo(0.3) ? [soldOut(), ...days] : days;
}
