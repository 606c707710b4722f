/*
 * Drives the upload of a test cloud the way devices do, and checks the answers, the rows left in
 * the tables and what a device hears afterwards. A test signs demo people in, pushes operations
 * made by the shared builders, and reads rows back or pulls from a cursor taken just before the
 * push in question. The groups go from repeats and late arrivals over ownership and merging to
 * catalog and field work. The last test starts clouds of its own and compares two whole uploads.
 */
import { describe, expect, onTestFinished, test } from 'vitest';
import { HOUR_MS, MINUTE_MS, nowMs, SECOND_MS, setClock, toIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoId,
  demoMemberId,
  demoProductId,
  demoUnitId,
  startTestCloud,
  useTestCloud,
} from '#tests/cloud.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import type { Commit } from '../../core/cloud.ts';
import { omit } from '../../core/input.ts';
import { save, survivorId } from '../../core/rows.ts';
import { TABLE_NAMES } from '../../core/tables.ts';
import {
  AT_DOOR,
  allocation,
  LATER,
  ledgerRow,
  movement,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
} from '../../testing/operations.ts';

const cloud = useTestCloud();
const { adum, tafo } = DEMO_OUTLETS;

/**
 * Reads the first matching row and throws if there is none, so ask only for a product the outlet
 * has stock of. The expected numbers below start from 240 of RICE at adum and 25 at tafo.
 */
const floorStock = async (store_id = adum.id, product_id = RICE) =>
  (await cloud.rows('inventory', { store_id, product_id }))[0].quantity;

describe('every operation counts once', () => {
  test('a repeat gets its first answer, and the same movement under another operation id moves nothing', async () => {
    const till = await cloud.signIn('kwabena');
    const taken = movement(-3);
    const [first] = await till.push(taken);
    await till.push(movement(-1));

    expect(first.server_location_balance).toMatchObject({ quantity_before: 240, quantity_after: 237 });
    // The remembered answer still says 237, although the movement of -1 has brought the shelf to
    // 236 since.
    expect(await till.push(taken)).toEqual([first]);
    // The operation id is new, but the movement inside keeps its own id and is known by that. The
    // answer gives the balance of now, 236, where counting it again would give 233.
    expect(await till.push({ ...taken, id: 'restored' })).toMatchObject([
      { server_location_balance: { quantity_after: 236 } },
    ]);
    expect(await floorStock()).toBe(236);
  });

  test.each([
    [
      'volume price',
      () => operation('product_price_tiers', { product_id: RICE, uom_id: demoUnitId('Piece'), unit_price_cents: 3000 }),
    ],
    [
      'pack',
      () => operation('product_uom_stacks', { product_id: RICE, uom_id: demoUnitId('Dozen'), conversion_factor: 12 }),
    ],
    ['shelf label', () => operation('product_categories', { name: 'Front' })],
    ['customer', () => operation('customers', { name: 'Efua', phone: '0209990001' })],
  ])(
    'a %s stays removed when its create comes again, and the device hears of the removal once more',
    async (_, make) => {
      const till = await cloud.signIn('kwabena');
      const { entity_type, payload, ...rest } = make();
      // An explicit null is what would clear the removal if the repeated create were simply
      // written over the row.
      const row = { ...payload, deleted_at: null };
      // Queued a minute ago and so before the removal. The age matters: a create that is queued
      // after the removal does bring a volume price back, as a later test shows.
      const made = { ...rest, entity_type, payload: row, queued_at: toIso(Date.now() - MINUTE_MS) };
      await till.push(made);
      await till.push(operation(entity_type, { id: payload.id, deleted_at: toIso(Date.now()) }, 'update'));
      // Taken after the removal, so that the pull at the end shows just what the repeat has
      // caused.
      const { cursor } = await till.pull((await till.snapshot()).oplog_watermark);

      // With a new operation id the repeat cannot be answered from memory and has to be judged
      // against the removed row.
      await till.push({ ...made, id: 'sent-from-review' });
      expect(await cloud.row(entity_type, payload.id)).toMatchObject({ deleted_at: expect.any(String) });
      expect((await till.pull(cursor)).changes).toMatchObject([{ entity_id: payload.id, operation: 'delete' }]);
    },
  );

  test.each([
    ['product', () => operation('products', { name: 'Kenkey', sku: 'NP-101' })],
    ['visit', () => operation('agent_visits', { customer_id: demoCustomerId('efua'), started_at: toIso(Date.now()) })],
  ])(
    'a %s that was removed before it came stays removed, and a till that still has it hears of it',
    async (_, make) => {
      const till = await cloud.signIn('kwabena');
      const made = make();
      const { id } = made.payload;
      // The cloud has never seen this id. It must remember the removal anyway, or the create that
      // follows would make the record.
      await till.push(operation(made.entity_type, { id, deleted: true }, 'delete'));
      const { cursor } = await till.pull((await till.snapshot()).oplog_watermark);
      // The late create is answered as a success, so the till stops sending it. The till learns
      // from the feed, not from an error, that the record is gone.
      expect(await till.push(made)).toMatchObject([{ success: true }]);
      expect((await till.pull(cursor)).changes).toMatchObject([{ entity_id: id, operation: 'delete' }]);
    },
  );

  test.each([1, 20])(
    'what waited in Review hides no product that was shown since, %i minutes later',
    async (minutes) => {
      const till = await cloud.signIn('kwabena');
      const product_id = 'kenkey';
      // A listing is addressed by outlet and product together, which is why entity_id is set by
      // hand.
      const listed = (is_active: boolean, minutesAgo: number, more = {}) => ({
        ...operation('store_products', { product_id, is_active, ...more }, 'update'),
        entity_id: `${adum.id}:${product_id}`,
        queued_at: toIso(Date.now() - minutesAgo * MINUTE_MS),
      });
      await till.push(listed(true, 1));
      await cloud.advanceClock(minutes * MINUTE_MS);
      const { cursor } = await till.pull((await till.snapshot()).oplog_watermark);
      // With 20 minutes the hiding is queued 22 minutes back, before the showing, which was queued
      // one minute back. Neither the resolution mark nor the long wait may let it win. The long
      // case is needed because an older edit of a customer or product does count once 16 minutes
      // have passed. The till is sent the listing as it stands, since its own copy says hidden.
      await till.push(listed(false, minutes + 2, { conflict_resolution: 'client_wins' }));
      expect((await till.pull(cursor)).changes).toMatchObject([{ table: 'store_products', data: { is_active: true } }]);
    },
  );

  test('a product that was hidden while its create waited stays hidden', async () => {
    const till = await cloud.signIn('kwabena');
    const made = operation('products', { name: 'Kenkey' });
    const product_id = made.payload.id;
    const hidden = operation('store_products', { product_id, is_active: false }, 'update');
    // The listing arrives before its product exists. A product's create normally leaves an active
    // listing at its outlet, so it must not overwrite one that is already there.
    await till.push({ ...hidden, entity_id: `${adum.id}:${product_id}` });
    await till.push(made);
    expect(await cloud.rows('store_products', { product_id, store_id: adum.id })).toMatchObject([{ is_active: false }]);
  });

  test("what was typed into a create whose first answer was lost is saved, and a colleague's change stays", async () => {
    const [till, colleague] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
    // The field notes is sent as null the first time, so the repeat differs from the first wording
    // in that field alone.
    const made = operation('customers', { name: 'Efua', phone: '0209990001', town: 'Ho', notes: null });
    const { id } = made.payload;
    await till.push(made);
    await colleague.push(operation('customers', { id, town: 'Tema', base_version: 1 }, 'update'));
    // Same operation id, another payload. The town is still "Ho", as in the first wording, so it
    // is no new input and must not undo "Tema"; the notes are new and are saved.
    await till.push({ ...made, payload: { ...made.payload, notes: 'Pays on Fridays' } });
    expect(await cloud.row('customers', id)).toMatchObject({ town: 'Tema', notes: 'Pays on Fridays' });
  });

  test('a volume price that was saved again after a colleague had removed it is back', async () => {
    const till = await cloud.signIn('kwabena');
    const price = { product_id: RICE, uom_id: demoUnitId('Piece'), unit_price_cents: 3000, deleted_at: null };
    const made = operation('product_price_tiers', price);
    const { id } = made.payload;
    await till.push(made);
    await till.push(operation('product_price_tiers', { id, deleted_at: toIso(Date.now()) }, 'update'));
    // One second after now, and so later than the removal. That makes it a fresh decision to have
    // the price, not a late copy of the first create.
    await till.push({ ...made, id: 'saved-again', queued_at: toIso(Date.now() + SECOND_MS) });
    expect(await cloud.row('product_price_tiers', id)).toMatchObject({ deleted_at: null });
  });

  test('the answer to a movement gives the balance the time that the feed gives it', async () => {
    const till = await cloud.signIn('kwabena');
    let now = Date.now();
    // Each reading of this clock gives another millisecond, so the two times can be equal only if
    // the answer and the stored balance share one reading. The clock is put back even when the
    // test fails.
    setClock(() => ++now);
    onTestFinished(() => setClock());
    const [{ server_location_balance: told }] = await till.push(movement(-3));
    const [balance] = await cloud.rows('inventory_balances', { product_id: RICE, location_id: told.location_id });
    expect(told.updated_at).toBe(balance.updated_at);
  });

  test('a refused one leaves nothing behind, spares its neighbours and is not remembered', async () => {
    const [cashier, manager] = [await cloud.signIn(), await cloud.signIn('kwabena')];
    const { oplog_watermark } = await cashier.snapshot();
    const { cursor } = await cashier.pull(oplog_watermark);
    const product = operation('products', { name: 'Kenkey' });
    const tooMuch = returnOf('a', 5, { id: 'b' });

    // The cashier may not create products, and five pieces are more than the sale can give back.
    // The movement stands last to show that the rows behind a refused one are still handled.
    const results = await cashier.push(sale('a'), product, tooMuch, movement(-1, { reference_id: 'a' }));
    expect(results.map(({ success }) => success)).toEqual([true, false, false, true]);
    expect(results[1]).toMatchObject({ code: 'PERMISSION_DENIED', error: expect.stringContaining('not allowed') });
    expect(await cloud.row('transactions', 'b')).toBeUndefined();
    expect((await cashier.pull(cursor)).changes.map(({ entity_id }) => entity_id)).not.toContain('b');
    // This is the very operation that was refused above, with the same id. A refusal must not be
    // kept as its answer, or somebody with the right could not send it either.
    expect(await manager.push(product)).toMatchObject([{ success: true }]);
  });

  test('what a refused one had written is not taken for saved by the next of its request', async () => {
    // The refused return and the sale after it share the id "b". If anything the return wrote were
    // still believed to be there, the sale would pass for a repeat and its line would be missing.
    const unpaid = returnOf('a', 1, { id: 'b' });
    const results = await (await cloud.signIn('kwabena')).push(sale('a', 2, AT_DOOR), unpaid, sale('b'));
    expect(results.map(({ success }) => success)).toEqual([true, false, true]);
    expect(await cloud.row('transactions', 'b')).toMatchObject({ items: [{ id: 'b-line' }] });
  });

  test('an amount that cannot be read or added up is refused, and every device can still download', async () => {
    const till = await cloud.signIn('kwabena');
    const [settings] = await cloud.rows('store_settings', { store_id: adum.id });
    // The first whole number past the range in which JavaScript counts exactly. One less is still
    // exact, but as a debit it cannot be added to a balance without leaving that range. The
    // product's price lies below the limit too and is refused all the same.
    const huge = 2 ** 53;
    const results = await till.push(
      sale('unreadable', 1, { total_cents: Number.NaN }),
      sale('huge', 1, { total_cents: huge }),
      ledgerRow('debit', huge - 1),
      operation('products', { id: RICE, base_version: 1, price_cents: 6_001_234_567_890_100 }, 'update'),
      operation('store_settings', { ...settings, auto_lock_minutes: huge }, 'update'),
      ledgerRow('debit', 100),
    );
    // A refusal that is not retriable gives undefined here, an accepted row gives true. So the
    // five are refused for good, and the small debit behind them shows that the account can still
    // be added to.
    expect(results.map(({ success, retriable }) => success || retriable)).toEqual([...Array(5).fill(undefined), true]);
    expect((await till.snapshot()).store.id).toBe(adum.id);
  });

  test('money that a clock has dated ahead is the same when it comes again later', async () => {
    const till = await cloud.signIn();
    // The payment is dated eight minutes ahead by a clock that is known to be eight minutes ahead,
    // so it means the moment of the first push. Sixteen minutes later that must still be so.
    const ahead = 8 * MINUTE_MS;
    const payment = ledgerRow('payment', -700, { id: 'p', created_at: toIso(cloud.cloud.now() + ahead) });
    const send = (about: object) => till.push({ ...payment, clock_ahead_ms: ahead, ...about });
    expect(await send({})).toMatchObject([{ success: true }]);
    await cloud.advanceClock(2 * ahead);
    expect(await send({ id: 'again' })).toMatchObject([{ success: true }]);
    // The same date from a clock that claims to be right means a moment eight minutes later. That
    // is another payment under an id that is in use, so it is refused.
    expect(await send({ id: 'other', clock_ahead_ms: 0 })).toMatchObject([{ code: 'LEDGER_ID_TAKEN' }]);
  });

  test('the same id with another payload is handled anew', async () => {
    const till = await cloud.signIn('kwabena');
    const customer = operation('customers', { name: 'Ama' });
    await till.push(customer);
    // Only the operation id is the same. Version 2 shows that the row was really changed and not
    // answered from memory.
    const [{ row }] = await till.push({
      ...customer,
      operation: 'update',
      payload: { ...customer.payload, name: 'Ama Serwaa' },
    });
    expect(row).toMatchObject({ name: 'Ama Serwaa', version: 2 });
  });

  test('what somebody has sent under the id of what waits on a till keeps it from nothing', async () => {
    const [till, other] = [await cloud.signIn(), await cloud.signIn()];
    const waiting = { ...sale('waiting', 5), id: 'read off the till' };
    // Another session of the same person uses the waiting operation's id, names its record and
    // claims a very high retry count. If tries were compared across sessions, the waiting sale
    // would look like an outdated one and be dropped. Its 5 pieces at 3200 must arrive as 16,000.
    await other.push({ ...sale('other'), id: waiting.id, entity_id: 'waiting', retry_count: 1000 });
    expect(await till.push(waiting)).toMatchObject([{ success: true }]);
    expect(await cloud.row('sales', 'waiting')).toMatchObject({ total_cents: 16_000 });
  });

  // Each pair is a retry count and a time. In the first case the times are equal, so try 1 beats
  // try 0 that arrives after it. In the second the tries are equal, so the wording of 09:05 beats
  // that of 09:00. The order of arrival decides neither.
  test.each([
    ['try that arrives late', 'update', [1, '09:00'], [0, '09:00']],
    ['wording that a backup brings back', 'create', [0, '09:05'], [0, '09:00']],
  ] as const)('an earlier %s undoes nothing', async (_, kind, latest, earlier) => {
    const till = await cloud.signIn('kwabena');
    const customer = operation('customers', { name: 'Ama' });
    await till.push(customer);
    const send = (town: string, [retry_count, at]: readonly [number, string]) => {
      const payload = { ...customer.payload, town, updated_at: `2026-01-05T${at}:00Z` };
      return till.push({
        ...customer,
        id: kind === 'create' ? customer.id : 'edit',
        operation: kind,
        retry_count,
        payload,
      });
    };
    await send('Tafo', latest);
    await send('Adum', earlier);
    expect(await cloud.row('customers', customer.payload.id)).toMatchObject({ town: 'Tafo' });
  });

  test.each([
    ['akosua', 'may not change customers', '0244111222'],
    ['yaw', 'may', '0244333444'],
  ] as const)('a later wording of a new customer counts as a change of them: %s %s', async (person, _, phone) => {
    const till = await cloud.signIn(person);
    const customer = operation('customers', { name: 'Ama', phone: '0244111222' });
    await till.push(customer);
    const reworded = { ...customer, retry_count: 1, payload: { ...customer.payload, phone: '0244333444' } };
    // Both get a success, also akosua, whose new number is not saved. An error would not help her
    // device, as the customer itself has been created.
    expect(await till.push(reworded)).toMatchObject([{ success: true }]);
    // Without its leading 0 the number is also found in a form that starts with +233.
    expect((await cloud.row('customers', customer.payload.id)).phone).toContain(phone.slice(1));
  });

  // Two creates and one update, each of a record whose removal the cloud hears of first. They are
  // answered as done so that they leave the queue, and no row may appear, not even one that is
  // marked as deleted.
  test.each([
    operation('agent_visits', { customer_id: demoCustomerId('efua'), started_at: '2026-01-05T09:00:00Z' }),
    operation('products', { name: 'Kenkey' }),
    operation('transactions', { cashier_id: DEMO_PEOPLE.akosua.id, base_version: 1 }, 'update'),
  ])(
    'one that was held up on the line until its record was removed brings nothing back: $entity_type',
    async (late) => {
      const till = await cloud.signIn('kwabena');
      const { id } = late.payload;
      await till.push(operation(late.entity_type, { id }, 'delete'));
      expect(await till.push(late)).toMatchObject([{ success: true }]);
      expect(await cloud.row(late.entity_type, id)).toBeUndefined();
    },
  );

  test('a sale that arrives after its removal is removed if it was of samples alone, and else it stays', async () => {
    const till = await cloud.signIn('kwabena');
    const ofSamples = sale('samples');
    // No demo product has this id, so the sale consists of samples alone. The other sale keeps the
    // product that the builder gives it, and that one real line is enough to outlive the removal.
    ofSamples.payload.items[0]!.product_id = 'prod_made up on the device';
    await till.push(...['samples', 'rice'].map((id) => operation('transactions', { id }, 'delete')));
    await till.push(ofSamples, sale('rice'));
    const rows = await Promise.all(['samples', 'rice'].map((id) => cloud.row('transactions', id)));
    // Both sales are written. The one of samples is merely marked as deleted, unlike the records
    // of the test above, which leave no row.
    expect(rows).toMatchObject([{ deleted_at: expect.any(String) }, { deleted_at: null }]);
  });
});

describe('whose row it is', () => {
  test('a row goes to the outlet it names, and waits when nobody belongs there', async () => {
    const atTafo = movement(-5, { store_id: tafo.id });
    // The cashier does not belong to tafo. The row is refused as retriable, so the device keeps it
    // until somebody signs in who works there. Then 25 less 5 leaves 20 at tafo, and adum keeps
    // its 240.
    expect(await (await cloud.signIn()).push(atTafo)).toMatchObject([
      { reason: 'store_session_mismatch', retriable: true },
    ]);
    expect(await (await cloud.signIn('kwabena')).push(atTafo)).toMatchObject([{ server_inventory: { quantity: 20 } }]);
    expect([await floorStock(), await floorStock(tafo.id)]).toEqual([240, 20]);
  });

  test("naming one's own outlet does not reach another outlet's row", async () => {
    // The sender's outlet may be right while the id belongs to a record elsewhere. The outlet of
    // the stored record has to be checked as well, and here the refusal is final.
    const results = await (await cloud.signIn()).push(
      operation('customers', { id: demoCustomerId('adjoa'), name: 'Taken' }, 'update'),
      sale(demoId('transactions', 'marketplace'), 1, { payment_status: 'cancelled' }),
    );
    expect(results).toMatchObject([{ code: 'PERMISSION_DENIED' }, { code: 'PERMISSION_DENIED' }]);
  });

  test('a sale is taken after its author has left, though her own session sends nothing more', async () => {
    const [cashier, manager] = [await cloud.signIn(), await cloud.signIn('kwabena')];
    // The token has to be fetched before the dismissal, as her own session is turned away with a
    // 403 afterwards. It proves whose sale it is when the manager's device sends it.
    const { outbox_author_token } = await cashier.snapshot();
    await manager.succeed('DELETE', `/stores/${adum.id}/staff/${demoMemberId('akosua')}`);

    expect(await cashier.call('POST', '/sync/push', cashier.pushBody([sale('late')]))).toMatchObject({
      status: 403,
      body: { reason: 'revoked' },
    });
    // The sale is dated to a time before she left, and it comes from somebody who still works at
    // the outlet. Both matter: the next test sends backdated rows with such a token from another
    // outlet and gets nowhere.
    const late = { ...sale('late'), outbox_author_token, client_timestamp: '2020-01-01T00:00:00Z' };
    expect(await manager.push(late)).toMatchObject([{ success: true }]);
  });

  test('a dismissed cashier sends nothing to her old outlet from another, with or without her old token', async () => {
    const [cashier, owner] = [await cloud.signIn(), await cloud.signIn('abena')];
    const { outbox_author_token } = await cashier.snapshot();
    await cashier.push(sale('s'));
    await owner.succeed('DELETE', `/stores/${adum.id}/staff/${demoMemberId('akosua')}`);
    const hired = { firstName: 'Akosua', phone: DEMO_PEOPLE.akosua.phone, role: 'cashier' };
    await owner.succeed('POST', `/stores/${tafo.id}/staff/create-member`, hired);

    const rows = [sale('s', 1, { payment_status: 'cancelled' }), ledgerRow('payment', -5000), movement(-40)];
    // The same three rows again, now with her old token and an early date, so six answers are
    // expected. Neither may get a foothold from tafo.
    const backdated = rows.map((row) => ({ ...row, outbox_author_token, client_timestamp: '2020-01-01T00:00:00Z' }));
    const results = await (await cloud.signIn('akosua', 'tafo')).push(...rows, ...backdated);
    expect(results.map(({ reason }) => reason)).toEqual(Array(6).fill('store_session_mismatch'));
    // The stock is still 240 after the sale as well, because goods leave the shelf by movement
    // rows and not by the sale itself.
    expect([(await cloud.row('sales', 's')).lifecycle_status, await floorStock()]).toEqual(['completed', 240]);
  });

  test("no row of one outlet pays another's sale or moves its stock", async () => {
    const voided = sale('voided', 3, { payment_status: 'cancelled' });
    await (await cloud.signIn()).push(saleOnAccount('owed', 2), sale('voided', 3), voided);

    const store_id = tafo.id;
    const customer_id = demoCustomerId('adjoa');
    // The cheque is cleared and, with 6400 for 2 pieces at 3200, would pay the whole debt if it
    // were taken.
    const cheque = { store_id, customer_id, transaction_id: 'owed', cheque_details: { status: 'cleared' } };
    const results = await (await cloud.signIn('kwabena', 'tafo')).push(
      ledgerRow('cheque', -6400, cheque),
      movement(-100, { store_id, reference_id: 'voided', metadata: { originalTransactionId: 'voided' } }),
      movement(-100, { store_id, reference_id: 'voided' }),
    );
    expect(results.map(({ code }) => code)).toEqual(Array(3).fill('PERMISSION_DENIED'));
    expect([(await cloud.row('sales', 'owed')).buyer_payment_status, await floorStock()]).toEqual(['pending', 240]);
  });

  test("joining by the outlet's code is not enough to send rows there", async () => {
    // Joining succeeds and she can sign in at tafo afterwards, but her row is put off and not
    // taken. It is retriable, so it can still go through later.
    await (await cloud.signIn()).succeed('POST', '/stores/join', {
      storeCode: tafo.code,
      passcode: DEMO_PEOPLE.akosua.passcode,
    });
    const results = await (await cloud.signIn('akosua', 'tafo')).push(movement(-5, { store_id: tafo.id }));
    expect(results).toMatchObject([{ success: false, retriable: true }]);
  });

  test('what a till sold before it heard that its outlet has closed is taken, but no new order', async () => {
    const till = await cloud.signIn();
    // Saved straight into the table, so the till has heard nothing of the closing when it pushes.
    save(cloud.cloud, 'stores', { id: adum.id, is_active: false });
    const order = saleOnAccount('order', 1, LATER);
    const results = await till.push(sale('paid'), saleOnAccount('taken home', 1), order);
    // Accepted rows carry no code and show as true. The two sales whose goods are gone already are
    // facts to be recorded, while the order still asks the closed outlet to deliver.
    expect(results.map(({ code, success }) => code ?? success)).toEqual([true, true, 'STORE_NOT_SELLING']);
  });

  test("a sale to another outlet's customer is kept without the name, unless that says who owes for it", async () => {
    const buyer = { customer_id: demoCustomerId('adjoa') };
    // Both name a customer of another outlet. The paid sale can do without the name, but a debt
    // without a debtor could never be collected, so the one on account is refused.
    const results = await (await cloud.signIn()).push(sale('paid', 1, buyer), saleOnAccount('owed', 1, buyer));
    expect(results).toMatchObject([{ success: true }, { code: 'PERMISSION_DENIED' }]);
    expect(await cloud.row('sales', 'paid')).toMatchObject({ customer_id: null, buyer_payment_status: 'paid' });
  });

  test("no row counts in another business's reports, reads from its records or puts its own in their place", async () => {
    const theirs = { store_id: 'theirs', merchant_id: 'them', name: 'Theirs' };
    const customer = { ...theirs, id: 'their customer' };
    // Puts another business into the tables directly, with one record of each kind that an upload
    // could point at.
    cloud.cloud.write(() => {
      save(cloud.cloud, 'stores', { ...theirs, id: 'theirs' });
      save(cloud.cloud, 'products', { ...theirs, id: 'their product', cost_cents: 900 });
      save(cloud.cloud, 'customers', customer);
      save(cloud.cloud, 'institutions', { ...theirs, id: 'their school' });
      save(cloud.cloud, 'partners', { ...theirs, id: 'their partner' });
      const visit = {
        id: 'their visit',
        agent_user_id: 'their rep',
        customer_id: customer.id,
        started_at: '2026-01-05',
      };
      save(cloud.cloud, 'agent_visits', { ...theirs, ...visit });
    });
    const soldTheirs = sale('c', 1, { visit_id: 'their visit', partner_id: 'their partner' });
    soldTheirs.payload.items[0]!.product_id = 'their product';
    const activity = { visit_id: 'their visit', activity_type: 'feedback' };
    const manager = await cloud.signIn('kwabena');
    // Each of these would hang a new record on one of theirs or book on it, so there is nothing
    // worth keeping without the link.
    const refused = await manager.push(
      movement(7, { product_id: 'their product' }),
      ledgerRow('payment', -100, { customer_id: customer.id }),
      operation('customers', { name: 'Efe', party_type: 'institution', institution_id: 'their school' }),
      operation('agent_visits', { customer_id: customer.id, started_at: '2026-01-05T09:00:00Z' }),
      operation('agent_visit_activities', activity),
    );
    expect(refused.map(({ code }) => code)).toEqual(Array(5).fill('PERMISSION_DENIED'));

    // What was sold or paid is kept, without them.
    const payment = ledgerRow('payment', -100, { visit_id: 'their visit' });
    const taken = { product_id: 'their product', reference_type: 'sale', reference_id: 'c' };
    // These have already happened, so they are kept while the foreign links are emptied. The sale
    // still counts 3200 although its line names no product any more. The movement is answered as
    // done, but no adjustment of their product is written.
    const kept = await manager.push(soldTheirs, movement(-1, taken), payment);
    expect(kept.map(({ success }) => success)).toEqual([true, true, true]);
    expect(await cloud.row('sales', 'c')).toMatchObject({
      total_cents: 3200,
      visit_id: null,
      partner_id: null,
      items: [{ product_id: null, quantity: 1, subtotal_cents: 3200 }],
    });
    expect(await cloud.row('credit_transactions', payment.payload.id)).toMatchObject({ visit_id: null });
    expect(await cloud.rows('inventory_adjustments', { product_id: 'their product' })).toEqual([]);

    const checkout = { store_id: adum.id, visit_id: 'their visit', cartItems: soldTheirs.payload.items };
    const charge = { method: 'card', amount_cents: 100, email: 'a@b.c', metadata: checkout };
    // The online payment takes a cart and a visit of its own, so it needs the same check apart
    // from the upload.
    expect((await manager.call('POST', '/payments/initiate', charge)).status).toBe(403);

    const akua = await cloud.row('customers', demoCustomerId('akua'));
    // Units and customers that are known already are merged into the known row, and the sent id
    // then leads there. Here the sent ids belong to records of other tables: "Bag" comes under the
    // id of the rice. Such a link must hold for its own table alone, so the rice is still found as
    // a product and their customer still stands for itself.
    const merged = await manager.push(
      operation('global_units', { id: customer.id, name: 'Bag' }),
      operation('customers', { id: demoUnitId('Crate'), name: 'Akua', phone: akua.phone, party_type: akua.party_type }),
      operation('global_units', { id: RICE, name: 'Bag' }),
      operation('products', { id: RICE, base_version: 1, description: 'Still found' }, 'update'),
    );
    expect(merged.map(({ success }) => success)).toEqual([true, true, true, true]);
    expect(survivorId(cloud.cloud, 'customers', customer.id)).toBe(customer.id);
  });
});

describe('edits are merged by field', () => {
  // Sends the row as a till that has seen version 1 would, with town "Asafo" as it was then. A
  // field that still has its old value counts as untouched, so a test names just what its till has
  // changed.
  const kofi = (changes: object) =>
    operation(
      'customers',
      { id: demoCustomerId('kofi'), name: 'Kofi Asante', town: 'Asafo', version: 1, ...changes },
      'update',
    );

  test('a stale till that corrects a phone number does not undo a newer town, nor set the balance', async () => {
    await (await cloud.signIn('kwabena')).push(kofi({ town: 'Ejisu' }));
    // The town is sent as "Asafo" but is no change, so "Ejisu" stays. The balance is not for a
    // till to set: the 5 is passed over and -2200 remains.
    const [{ row }] = await (await cloud.signIn('kwabena')).push(
      kofi({ phone: '+233200000001', credit_balance_cents: 5 }),
    );
    expect(row).toMatchObject({ town: 'Ejisu', phone: '+233200000001', credit_balance_cents: -2200 });
  });

  test('a till does not clash with itself, and may take its own edit back', async () => {
    const till = await cloud.signIn();
    await till.push(kofi({ town: 'Ejisu' }));
    // For another till "Asafo" would count as untouched. This till has itself made it "Ejisu", so
    // here the old value is a change back and must be taken.
    expect(await till.push(kofi({ town: 'Asafo' }))).toMatchObject([{ row: { town: 'Asafo' } }]);
  });

  test.each([
    ['is dropped', {}, 'Newer'],
    ['counts when it is of a later version', { version: 9 }, 'Older'],
    ['counts when it comes much later', { afterMs: 16 * MINUTE_MS }, 'Older'],
    ['is dropped also when it is from another till', { isOtherTill: true, version: 1 }, 'Newer'],
  ])('an edit that was queued before the last one taken %s', async (_, circumstances: JsonRecord, name) => {
    const { afterMs = 0, isOtherTill, ...payload } = circumstances;
    const records = [
      ['customers', demoCustomerId('kofi')],
      ['products', RICE],
    ] as const;
    // The changes come after the version, so a case can claim another one. A customer and a
    // product are both sent, as the rule has to hold for either.
    const edits = (changes: object, queued_at: string) =>
      records.map(([type, id]) => ({ ...operation(type, { id, version: 2, ...changes }, 'update'), queued_at }));
    const till = await cloud.signIn('kwabena');
    await till.push(...edits({ name: 'Newer' }, '2026-03-02T08:01:00Z'));
    // Moves the cloud's clock and leaves the queue times as they are. What counts is how long
    // after the newer edit the older one arrives: at once it is dropped, after 16 minutes it is
    // taken.
    cloud.cloud.clockOffsetMs += Number(afterMs);
    const sender = isOtherTill ? await cloud.signIn('kwabena') : till;
    // A dropped edit is answered with a success and the row as it stands, not with a conflict, so
    // the device can put its copy right.
    const results = await sender.push(...edits({ name: 'Older', ...payload }, '2026-03-02T08:00:00Z'));

    expect(results).toMatchObject([{ success: true, row: { name } }, { success: true }]);
    expect(await cloud.row('products', RICE)).toMatchObject({ name });
  });

  test('a real clash is a conflict that saves nothing, until the row comes back merged', async () => {
    await (await cloud.signIn('kwabena')).push(kofi({ town: 'Ejisu' }));
    const till = await cloud.signIn('kwabena');
    const clash = kofi({ town: 'Tafo' });
    // The sale is sound and stands first, yet it is not saved either. A conflict stops the whole
    // request, whereas a refused row spares its neighbours. The device has to send both again once
    // the clash is settled.
    const { status, body } = await till.call('POST', '/sync/push', till.pushBody([sale('waits'), clash]));

    expect(status).toBe(409);
    expect(body).toMatchObject({
      error: 'conflict',
      conflicts: [{ id: clash.id, server: { town: 'Ejisu' }, server_version: 2 }],
    });
    expect(await cloud.row('sales', 'waits')).toBeUndefined();
    expect(await till.push(kofi({ town: 'Tafo', conflict_resolution: 'client_wins' }))).toMatchObject([
      { row: { town: 'Tafo' } },
    ]);
  });

  test('a product that another device changed is a conflict; an edit never moves its stock', async () => {
    const rice = (changes: object) =>
      operation('products', { id: RICE, version: 2, stock_quantity: 1, ...changes }, 'update');
    const [first, second] = [await cloud.signIn('kwabena'), await cloud.signIn('kwabena')];
    await first.push(rice({ price_cents: 3300 }));
    // The two devices changed different fields, the price and the name, and it is a conflict
    // still. A customer would be merged here without asking.
    expect((await second.call('POST', '/sync/push', second.pushBody([rice({ name: 'Rice' })]))).status).toBe(409);

    // The merged row still carries the price 3200 from before the other device's change. Only the
    // name is new, so the price of 3300 stays, and the sent stock of 1 does not touch the 240.
    await second.push(rice({ name: 'Rice', price_cents: 3200, merged_from_conflict: true }));
    expect(await cloud.row('products', RICE)).toMatchObject({ name: 'Rice', price_cents: 3300, stock_quantity: 240 });
  });

  test("a till's older settings keep the newer taxes", async () => {
    const owner = await cloud.signIn('abena');
    // Read before the taxes are switched off, so the push below sends the old taxes along with the
    // one setting that was changed.
    const { settings } = await owner.snapshot();
    // Another device id makes this somebody else's change in the eyes of the cloud, not an earlier
    // edit of the till itself.
    await owner.call('PUT', `/stores/${adum.id}/profile`, { taxes_enabled: false }, { 'X-Device-Id': 'office_WEB' });
    await owner.push(
      operation('store_settings', { ...settings, auto_lock_minutes: 5, stock_authority: 'legacy' }, 'update'),
    );
    expect(await cloud.rows('store_settings', { store_id: adum.id })).toMatchObject([
      { auto_lock_minutes: 5, stock_authority: 'balances_v1', tax_configuration: { taxes_enabled: false } },
    ]);
  });
});

describe('catalog', () => {
  // The opening stock can come as a field of the product alone, or as that field and a movement
  // for the same goods. With both, 12 and 12 must still make 12. The create also comes twice,
  // under two operation ids, and may not add anything the second time.
  test.each([
    { outlet: 'adum', movements: [12] },
    { outlet: 'tafo', movements: [] },
  ] as const)('opening stock counts once at $outlet', async ({ outlet, movements }) => {
    const till = await cloud.signIn('kwabena', outlet);
    const at = { store_id: till.storeId };
    const product = operation('products', { ...at, id: 'kenkey', name: 'Kenkey', stock_quantity: 12 });
    await till.push(
      product,
      { ...product, id: 'again' },
      ...movements.map((quantity) => movement(quantity, { ...at, product_id: 'kenkey' })),
    );
    expect(await floorStock(till.storeId, 'kenkey')).toBe(12);
    expect(await cloud.rows('store_products', { ...at, product_id: 'kenkey' })).toMatchObject([{ is_active: true }]);
  });

  test('a SKU is taken in any letter case, until its product is deleted with all its stock', async () => {
    const till = await cloud.signIn('kwabena');
    const twin = operation('products', { name: 'Rice', sku: ' np-101 ' });
    expect(await till.push(twin)).toMatchObject([{ code: 'SKU_EXISTS', existing_name: 'Perfumed rice 1 kg' }]);
    // The order matters: the deletion has to free the SKU before the twin asks for it. The
    // movement of the deleted rice is answered as done, yet it may not bring a balance back.
    const results = await till.push(operation('products', { id: RICE }, 'delete'), twin, movement(-1));
    expect(results.every(({ success }) => success)).toBe(true);
    expect(await cloud.rows('inventory_balances', { product_id: RICE })).toEqual([]);
  });

  test('a unit of a known name is the known unit, also in the rows that still carry its id', async () => {
    const product_id = demoProductId('NP-146');
    // The second row still points at "mine", the id the device made up. It is sent in the same
    // push, before the device can know that its unit has become the known Crate, so the cloud has
    // to exchange the id.
    const [unit] = await (await cloud.signIn('kwabena')).push(
      operation('global_units', { id: 'mine', name: ' crate ' }),
      operation('product_uom_stacks', { id: 'row', product_id, uom_id: 'mine', conversion_factor: 12 }),
    );
    expect(unit.server_row.id).toBe(demoUnitId('Crate'));
    expect(
      await cloud.rows('product_uom_stacks', { product_id, uom_id: demoUnitId('Crate'), deleted_at: null }),
    ).toMatchObject([{ id: 'row' }]);
  });

  // The product starts at 1000 with 10 percent off. At a price of 2000 that gives 1800, and a till
  // that sends the 1800 along must not turn the percentage into a fixed price. A discount price
  // that stands by itself, such as 700, replaces the percentage. Without the percentage the price
  // worked out from it goes too.
  test.each([
    ['follows the price', { price_cents: 2000 }, 10, 1800],
    [
      'follows it also where an older till has worked it out',
      { price_cents: 2000, discount_price_cents: 1800 },
      10,
      1800,
    ],
    ['gives way to a discount price', { discount_price_cents: 700 }, null, 700],
    ['ends with the discount', { discount_percentage: null }, null, null],
  ])('a percentage %s', async (_, changes, discount_percentage, discount_price_cents) => {
    const till = await cloud.signIn('kwabena');
    const made = operation('products', { name: 'Kenkey', price_cents: 1000, discount_percentage: 10 });
    const { id } = made.payload as { id: string };
    await till.push(made, operation('products', { id, ...changes, base_version: 1 }, 'update'));
    expect(await cloud.row('products', id)).toMatchObject({ discount_percentage, discount_price_cents });
  });

  test('no till is sent a price below zero or a pack of nothing, and goods that had one can still be removed', async () => {
    const till = await cloud.signIn('kwabena');
    const [crate, soda] = [{ uom_id: demoUnitId('Crate') }, { product_id: demoProductId('NP-146') }];
    save(cloud.cloud, 'store_products', { store_id: adum.id, product_id: RICE, price_cents: 0 });
    // Brings the listing below zero behind the back of the upload, as goods from earlier might be.
    // The deletion at the end must not stumble over it.
    cloud.cloud.db.run('UPDATE store_products SET price_cents = -5 WHERE product_id = ?', RICE);
    const results = await till.push(
      operation('products', { name: 'Kenkey', price_cents: -100 }),
      operation('products', { id: RICE, base_version: 1, price_cents: -1 }, 'update'),
      operation('product_uom_stacks', { ...crate, ...soda, conversion_factor: 0 }),
      operation('product_uom_stacks', { ...crate, ...soda, conversion_factor: 6, min_sell_quantity: -1 }),
      operation('product_price_tiers', { ...crate, ...soda, min_quantity: 2, unit_price_cents: -1 }),
      operation('store_product_sell_options', { ...crate, ...soda, sell_price_cents: -1 }, 'update'),
      operation('store_products', { product_id: RICE, price_cents: -1 }, 'update'),
      operation('products', { id: RICE }, 'delete'),
    );
    // Seven values out of range are refused one by one, each in its own table or field, and the
    // deletion behind them still goes through.
    expect(results.map(({ success }) => success)).toEqual([...Array(7).fill(false), true]);
  });

  test("a listing's price becomes the outlet price of the base unit", async () => {
    await (await cloud.signIn('kwabena')).push(
      operation('store_products', { product_id: RICE, price_cents: 3100 }, 'update'),
    );
    // The Bag is the base unit of the rice. The price has to arrive among the selling options too,
    // as one row for that unit.
    expect(await cloud.rows('store_product_sell_options', { store_id: adum.id })).toMatchObject([
      { uom_id: demoUnitId('Bag'), sell_price_cents: 3100 },
    ]);
  });
});

describe('field work', () => {
  // The id is fixed, so a second push in a test is about the same visit and not a new one. The
  // same goes for the day below.
  const visit = (more: object) =>
    operation('agent_visits', {
      id: 'visit',
      agent_user_id: DEMO_PEOPLE.yaw.id,
      customer_id: demoCustomerId('efua'),
      started_at: '2026-01-05T09:00:00Z',
      ...more,
    });
  const day = (more: object) =>
    operation('agent_duty_sessions', {
      id: 'day',
      agent_user_id: DEMO_PEOPLE.yaw.id,
      checkin_at: '2026-01-05T08:00:00Z',
      ...more,
    });

  test("an ended visit stays ended, and a colleague's visit takes the right to manage", async () => {
    await (await cloud.signIn('yaw')).push(
      visit({ status: 'ended', ended_at: '2026-01-05T09:30:00Z' }),
      visit({ status: 'active', ended_at: null }),
    );
    expect(await cloud.row('agent_visits', 'visit')).toMatchObject({
      status: 'ended',
      ended_at: '2026-01-05T09:30:00.000Z',
    });
    expect(await (await cloud.signIn()).push(visit({}))).toMatchObject([{ code: 'PERMISSION_DENIED' }]);
  });

  // A day that a manager has ended is final, whatever its owner sends. One that was ended by
  // oneself opens again, but only if the row says that the undo was used. The till gets a success
  // in all four cases, also when its change is passed over.
  test.each([
    {
      first: 'manager_force',
      next: { status: 'checked_out', checkout_kind: 'self' },
      stays: { checkout_kind: 'manager_force' },
    },
    { first: 'manager_force', next: { status: 'open', undo_used: 1 }, stays: { status: 'checked_out' } },
    { first: 'self', next: { status: 'open' }, stays: { status: 'checked_out' } },
    { first: 'self', next: { status: 'open', undo_used: 1 }, stays: { status: 'open' } },
  ])('a day ended by $first, then $next', async ({ first, next, stays }) => {
    await (await cloud.signIn('kwabena')).push(day({ status: 'checked_out', checkout_kind: first }));
    expect(await (await cloud.signIn('yaw')).push(day(next))).toMatchObject([{ success: true }]);
    expect(await cloud.row('agent_duty_sessions', 'day')).toMatchObject(stays);
  });
});

/**
 * Longer hexadecimal runs come last and cover ids and marks without dashes. The flag g is needed
 * so that all finds in the text are replaced, not just the first.
 */
const MADE_ANEW = /localhost:\d+|eyJ[\w.-]+|[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}|[0-9a-f]{16,}/g;

/** Ports, proofs, ids and marks are others each time: each becomes the number of its first appearance. */
function withoutChance(value: object): object {
  const seen = new Map<string, number>();
  // The size is read before the entry is added, so finds a, b, a become #0, #1, #0. The number 0
  // is a valid find, hence ?? and not ||. Equal values stay equal this way, and two runs can be
  // compared although their ids differ.
  const numberOf = (found: string) => `#${seen.get(found) ?? seen.set(found, seen.size).size - 1}`;
  return JSON.parse(JSON.stringify(value).replace(MADE_ANEW, numberOf));
}

test('an upload of which one is refused leaves and tells just what it does without that one', async () => {
  // Both runs have to see the same frozen time, or their timestamps would differ for no reason.
  const now = nowMs();
  setClock(() => now);
  onTestFinished(() => setClock());
  const akua = demoCustomerId('akua');
  const payment = ledgerRow('payment', -3000);
  const label = operation('product_categories', { name: 'Grains & flour' });
  const honest = [
    sale('cash'),
    movement(-1, { reference_id: 'cash' }),
    saleOnAccount('owed', 2),
    ledgerRow('debit', 6400, { transaction_id: 'owed' }),
    payment,
    allocation(payment.payload.id, 'owed', 3000),
    returnOf('cash', 1),
    operation('customers', { name: 'Efua', phone: '0209990001' }),
    operation('customers', { id: akua, town: 'Ho', base_version: 1 }, 'update'),
    label,
    operation('products', { name: 'Kenkey', shelf_label_id: label.payload.id }),
    operation('products', { id: demoProductId('NP-137'), name: 'Paste', base_version: 1 }, 'update'),
    operation('product_price_tiers', { product_id: RICE, uom_id: demoUnitId('Piece'), unit_price_cents: 3000 }),
  ].map((each) => ({ queued_at: toIso(now - HOUR_MS), ...each }));
  // Gives back five of the sale "cash", which is part of the upload and has a return already.
  const refused = returnOf('cash', 5);

  async function send(...operations: PushedOperation[]) {
    const running = await startTestCloud();
    onTestFinished(() => running.close());
    const { db, committed } = running.cloud;
    const till = await running.signIn('abena', 'adum', 'till');
    const colleague = await running.signIn('kwabena');
    // The till is about to change this customer's town from version 1 as well, so one honest row
    // meets a newer version.
    await colleague.push(operation('customers', { id: akua, town: 'Tema', base_version: 1 }, 'update'));
    const { cursor } = await till.pull();
    const rows = () => TABLE_NAMES.flatMap((table) => db.all(`SELECT '${table}' AS "table", * FROM ${table}`));
    // Whole rows are kept as text, so what is left over later is any row that is new or has
    // changed. A row that vanished would not show here.
    const before = new Set(rows().map((row) => JSON.stringify(row)));
    const told: Commit[] = [];
    committed.subscribe((commit) => void told.push(commit));

    const results = await till.push(...operations);
    const left = rows().filter((row) => !before.has(JSON.stringify(row)));
    const { changes, server_counts } = await till.pull(cursor);
    // The log's times only grow, also past entries that are gone.
    const heard = changes.map((change) => omit(change, ['server_timestamp']));
    // The whole upload is repeated, the refused one included, and must get the same answers.
    expect(await till.push(...operations)).toEqual(results);
    return {
      results,
      rest: withoutChance({ results: results.slice(0, honest.length), told, left, heard, server_counts }),
    };
  }

  const [together, oneByOne] = [await send(...honest), await send(...honest, refused)];
  expect(together.results.map(({ success }) => success)).toEqual(honest.map(() => true));
  expect(oneByOne.results.at(-1)).toMatchObject({ success: false });
  // Beyond the answers this compares the rows left in all tables, the commits told to subscribers,
  // the changes another pull brings and the counts of the server. A trace of the refused return in
  // any of them fails the test.
  expect(oneByOne.rest).toEqual(together.rest);
});
