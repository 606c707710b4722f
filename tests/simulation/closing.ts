// The end of the day: the line is good again, and the tills are left to themselves until nothing moves.
import { MINUTE_MS, SECOND_MS } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import { ROWS_COME_WITHIN_MS } from '../../cloud/sales/awaited-rows.ts';
import { bookMissingGoods } from '../../cloud/sales/missing-goods.ts';
import type { Shop } from './shop.ts';
import type { Till } from './till.ts';

/** Time for one poll on every till. */
const ROUND_MS = 35 * SECOND_MS;
/** A till that has to download its outlet a second time waits for half an hour, and longer where its clock was moved. */
const MAX_ROUNDS = 120;
/** Longer than a late request can take, and than a till takes to hear of it. */
const QUIET_ROUNDS = 4;

const awaitsPerson = (row: OutboxRow) => row.sync_status === 'failed' && row.retry_policy_reason === 'needs_review';

/** After a fault of the cloud a till lets a change rest for ten minutes, and then sends it by itself. */
const isResting = (row: OutboxRow) => row.retry_policy_reason === 'server_fault';

/** One till removed a customer to whom the other had just sold on account. */
const isOvertaken = (row: OutboxRow) => /still owes money/.test(row.last_error ?? '');

export async function decideReviews({ page }: Till, thinking?: () => Promise<unknown>): Promise<void> {
  const rows = (await page.listOpenQueueItems()).filter(awaitsPerson);
  await thinking?.();
  for (const row of rows) {
    await (isOvertaken(row) ? page.resolveReviewKeepServer(row.id) : page.sendReviewedAgain([row.id]));
  }
}

/** Answers what is left in each till's outbox. */
async function waitForQuiet({ time, tills, cloud }: Shop): Promise<OutboxRow[][]> {
  let outboxes: OutboxRow[][] = [];
  let lastState = '';
  for (let round = 0, quiet = 0; round < MAX_ROUNDS && quiet < QUIET_ROUNDS; round++) {
    await time.pass(ROUND_MS);
    await time.finish(Promise.all(tills.map((till) => till.signInIfAsked())));
    outboxes = await time.finish(Promise.all(tills.map(({ page }) => page.listOpenQueueItems())));
    const recoveries = await time.finish(
      Promise.all(tills.map(({ page, storeId }) => page.getSyncRecoveryState(storeId))),
    );
    const state = JSON.stringify([cloud.cloud.log.head, outboxes]);
    const isWaiting = (rows: OutboxRow[]) => rows.length === 0 || (rows.some(awaitsPerson) && !rows.some(isResting));
    quiet = state === lastState && outboxes.every(isWaiting) && !recoveries.some(Boolean) ? quiet + 1 : 0;
    lastState = state;
  }
  return outboxes;
}

export async function closeTheDay(shop: Shop): Promise<void> {
  const { time, tills } = shop;
  time.note('-', 'the line is good again');
  for (const till of tills) {
    till.line.mend();
    till.setOnline(true);
  }
  await shop.everybodyDone();

  await emptyOutboxes(shop);
  // A healer fetches the outlet at most every five minutes, and not while something waits in the outbox. A clock that was
  // put right by ten minutes may hold it up for as long.
  if (tills.some((till) => till.isDamaged)) await time.pass(16 * MINUTE_MS);
  if (shop.backup.putBackAt > 0) await bookWhatNeverCame(shop);
}

/** A void may be back in the cloud before its sale. What is missing of its goods then is booked with the first upload after a while. */
async function bookWhatNeverCame({ time, cloud: { cloud } }: Shop): Promise<void> {
  await time.pass(ROWS_COME_WITHIN_MS);
  cloud.write(() => bookMissingGoods(cloud));
  await time.pass(2 * MINUTE_MS);
}

async function emptyOutboxes(shop: Shop): Promise<void> {
  const { time, tills, problems } = shop;
  const outboxes = await waitForQuiet(shop);
  if (outboxes.flat().length === 0) return;
  for (const [index, till] of tills.entries()) {
    const rows = outboxes[index] ?? [];
    const hasCause = (row: OutboxRow) => till.line.refused.has(row.entity_id) || isOvertaken(row);
    const isBehindOne = (row: OutboxRow) =>
      row.retry_policy_reason === 'waiting_for_parent' ||
      /^Waiting for an earlier|has not arrived yet|payment it belonged to/.test(row.last_error ?? '');
    const isInReview = (row: OutboxRow) => awaitsPerson(row) && hasCause(row);
    // An edit waits for the record's create, which is in Review, and so does the cancellation of an order.
    const isBehindItsCreate = ({ id, entity_id }: OutboxRow) =>
      rows.some((row) => row.id !== id && row.entity_id.endsWith(entity_id) && isInReview(row));
    const isBehindItsProduct = ({ entity_type, payload }: OutboxRow) =>
      ['product_uom_stacks', 'product_price_tiers'].includes(entity_type) &&
      rows.some((row) => row.entity_id === asRecord(payload).product_id && isInReview(row));
    // The cloud was set back, and the sale that this till has taken back is in Review at the one that sold it.
    const isBehindOtherTill = ({ retry_policy_reason }: OutboxRow) =>
      shop.backup.putBackAt > 0 && retry_policy_reason === 'waiting_for_parent' && outboxes.flat().some(awaitsPerson);
    for (const row of rows) {
      if (isInReview(row) || isBehindItsCreate(row) || isBehindItsProduct(row) || isBehindOtherTill(row)) continue;
      if (isBehindOne(row) && rows.some(hasCause)) continue;
      problems.push(`${till.name} still holds ${row.entity_type} ${row.entity_id}: ${row.last_error}`);
    }
  }
  // By then the cloud no longer takes an old change for one that the line has held up.
  await time.pass(16 * MINUTE_MS);
  // A decision may bring the next question.
  for (let visit = 0, left = outboxes; visit < 3 && left.flat().length > 0; visit++) {
    time.note('-', 'somebody goes through Review');
    await time.finish(Promise.all(tills.map((till) => decideReviews(till))));
    left = await waitForQuiet(shop);
  }
}
