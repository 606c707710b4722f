// A shop to try a cloud with. It is opened and run by the calls of docs/cloud-contract.md alone.

import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_PEOPLE } from '../../cloud/demo/business.ts';
import { startCloud } from '../../cloud/server.ts';
import { operation } from '../../cloud/testing/operations.ts';
import { type Answer, cloudCalls, type PushedOperation } from './cloud-calls.ts';
import { heldToContract } from './held-to-contract.ts';

const { CLOUD_URL, CLOUD_OWNER_PHONE, CLOUD_OWNER_PASSCODE } = process.env;

/**
 * Each value falls back by itself, so a cloud that does not know the demo's owner needs both
 * variables.
 */
const OWNER = {
  phone: CLOUD_OWNER_PHONE ?? DEMO_PEOPLE.abena.phone,
  passcode: CLOUD_OWNER_PASSCODE ?? DEMO_PEOPLE.abena.passcode,
};

const CASHIER = { displayName: 'Esi Ofori', role: 'cashier', passcode: '420975' };

export const SHITO = { name: 'Shito 330 g', price_cents: 3800 };

export const OPENING_STOCK = 100;

/** The cloud that `CLOUD_URL` names, else a local one without its switches for tests. */
async function reachCloud() {
  const local = CLOUD_URL ? undefined : await startCloud({ dataFile: ':memory:', test: false });
  // Paths begin with a slash, so one at the end of the URL would be doubled.
  const url = (local?.url ?? CLOUD_URL ?? '').replace(/\/$/, '');
  // The base is the path part of the URL: one that ends in `/api/` gives `/api`, and a bare host
  // gives an empty string.
  const contract = heldToContract({ mayAnswerMore: !local, base: new URL(url).pathname.replace(/\/$/, '') });
  return {
    ...cloudCalls(url, contract.around(fetch)),
    // The verdict comes last, when a local cloud has stopped. For a cloud elsewhere it is all that
    // closing does.
    async close() {
      await local?.close();
      contract.verdict();
    },
  };
}

/** What a till sends of the shop's one product. */
function rowsOf(store_id: string, product_id: string, cashier_id: string) {
  // Goods that come or go, as a signed change and not as a new total. Without a `reference_id` the
  // `reference_type` is null too, so the two are set or missing together.
  const movement = (
    quantity_change: number,
    adjustment_type: string,
    reference_id: string | null = null,
    more: JsonRecord = {},
  ) => ({
    ...operation('inventory', {
      type: 'inventory_adjustment',
      adjustment_id: newSyncUuid(),
      adjustment_type,
      store_id,
      product_id,
      quantity_change,
      reason: adjustment_type,
      adjusted_by: cashier_id,
      reference_type: reference_id && adjustment_type,
      reference_id,
      timestamp: nowIso(),
      ...more,
    }),
    entity_id: `${store_id}:${product_id}`,
    operation: 'update',
  });

  /** For cash, unless `more` says otherwise. */
  function sale(id: string, quantity: number, more: JsonRecord = {}): PushedOperation {
    // The sign of the quantity carries through: 3 give 11400 cents, and -2, as in a return, give
    // -7600. With no tax, subtotal and total are the same.
    const cents = quantity * SHITO.price_cents;
    const sums = { subtotal_cents: cents, tax_cents: 0, total_cents: cents, total_amount_cents: cents };
    const tender = { payment_method: 'cash', payment_status: 'completed' };
    const line = {
      id: newSyncUuid(),
      product_id,
      product_name: SHITO.name,
      quantity,
      selected_quantity: quantity,
      base_quantity: quantity,
      conversion_factor: 1,
      unit_price_cents: SHITO.price_cents,
      subtotal_cents: cents,
      tax_cents: 0,
    };
    // The sale's own id is its idempotency key, while the operation gets a new id on each call.
    // Building a sale twice with one `id` thus gives two operations that name the same sale.
    return {
      id: newSyncUuid(),
      entity_type: 'transactions',
      entity_id: `${store_id}:${id}`,
      payload: {
        type: 'transaction',
        idempotency_key: id,
        transaction: { id, store_id, cashier_id, ...sums, ...tender, created_at: nowIso(), ...more },
        items: [line],
      },
    };
  }

  const ledgerRow = (type: string, customer_id: string, amount_cents: number, more: JsonRecord = {}) =>
    operation('credit_transactions', {
      store_id,
      customer_id,
      type,
      amount_cents,
      recorded_by: cashier_id,
      created_at: nowIso(),
      ...more,
    });

  return {
    movement,
    sale,
    ledgerRow,
    customer: (name: string) => operation('customers', { store_id, name }),
    // Starts at 0, because the goods arrive by a movement of their own.
    product: () => operation('products', { id: product_id, store_id, sku: product_id, stock_quantity: 0, ...SHITO }),
    newPrice: (price_cents: number) =>
      operation('products', { id: product_id, store_id, price_cents, version: 2 }, 'update'),
    // A sale with its quantity negated, tied to the first one by `payment_ref` and the metadata.
    // It moves no stock by itself, and a `metadata` in `more` replaces this one whole.
    returnOf: (saleId: string, quantity: number, more: JsonRecord = {}) =>
      sale(newSyncUuid(), -quantity, {
        payment_ref: saleId,
        metadata: { type: 'return', originalTransactionId: saleId, refundMethod: 'cash' },
        ...more,
      }),
    /** With the goods that leave the shelf, and the debt. */
    saleOnAccount: (id: string, quantity: number, customer_id: string): PushedOperation[] => [
      sale(id, quantity, { customer_id, payment_method: 'on_account', payment_status: 'pending' }),
      movement(-quantity, 'sale', id),
      ledgerRow('debit', customer_id, quantity * SHITO.price_cents, { transaction_id: id }),
    ],
    /** Store credit that settles a sale on account. */
    creditUsed: (sale_id: string, customer_id: string, amount_cents: number) =>
      operation('use_credit_allocations', {
        store_id,
        customer_id,
        sale_id,
        amount_cents,
        idempotency_key: newSyncUuid(),
        status: 'applied',
      }),
  };
}

/** A new outlet of the owner, with one product on its shelf. */
export async function openShop() {
  const cloud = await reachCloud();
  const { call, succeed } = cloud;

  // Without an outlet, a 409 is answered by signing in again at the first one offered. That second
  // call names an outlet, so it cannot repeat itself.
  async function signInOwner(storeId?: string, headers = {}): Promise<Answer['body']> {
    const { status, body } = await call('POST', '/auth/login-passcode', { ...OWNER, storeId }, headers);
    // Who works at several outlets is asked for one.
    if (status === 409 && !storeId) return signInOwner(body.choices[0].store.id);
    if (status !== 200) throw new Error(`The owner cannot sign in: ${JSON.stringify(body)}`);
    return body;
  }

  async function openOutlet(): Promise<{ id: string; store_code: string }> {
    const headers = { Authorization: `Bearer ${(await signInOwner()).token}` };
    const outlet = { storeName: `Contract test ${nowIso()}`, storePhone: OWNER.phone, taxRate: 0.2, target: 'b2c' };
    const place = { countryCode: 'GH', currencyCode: 'GHS', catalog_strategy: 'new_catalog' };
    return (await succeed('POST', '/stores/add-for-current-user', { ...outlet, ...place }, headers)).store;
  }

  const store = await openOutlet();

  // Signs in anew and draws a new device id on every call.
  const ownerDevice = async () => cloud.till(await signInOwner(store.id), store.id);
  const owner = await ownerDevice();

  /** A new product, whose first goods came at that time. */
  async function stock(quantity: number, timestamp = nowIso()): Promise<string> {
    const id = newSyncUuid();
    const rows = rowsOf(store.id, id, owner.userId);
    // The product goes ahead of the movement that refers to it, in one push.
    const stocked = await owner.push(rows.product(), rows.movement(quantity, 'restock', null, { timestamp }));
    // A push can be answered with 200 and still hold refused operations, so each result is looked
    // at.
    if (!stocked.every(({ success }) => success)) throw new Error(`The shop has no goods: ${JSON.stringify(stocked)}`);
    return id;
  }

  const productId = await stock(OPENING_STOCK);

  /** Another device, with what it may send. */
  function till(login: Answer['body'], product = productId, deviceId?: string) {
    // With no `deviceId` the device gets a new one. The rows are bound to this login's user and to
    // one product, the shop's first unless another is named.
    const device = cloud.till(login, store.id, deviceId);
    return { ...device, rows: rowsOf(store.id, product, device.userId) };
  }
  // A given device id goes into the sign-in as well as into the later calls, so that both speak
  // for the same device.
  const ownerTill = async (product?: string, deviceId?: string) =>
    till(await signInOwner(store.id, deviceId && { 'X-Device-Id': deviceId }), product, deviceId);

  async function hireCashier() {
    const { member } = await owner.succeed('POST', `/stores/${store.id}/staff`, CASHIER);
    // Returns the whole answer instead of throwing, so a test can also try a wrong passcode and
    // read the refusal.
    const signIn = (passcode = CASHIER.passcode, headers = {}) =>
      call('POST', '/auth/store/store-login', { member_id: member.id, passcode }, headers);
    return { memberId: member.id as string, userId: member.user_id as string, signIn };
  }

  // `till` stands after the spread and so replaces the cloud's own: here it takes no outlet, and
  // its devices carry `rows`.
  return { ...cloud, storeCode: store.store_code, productId, stock, openOutlet, till, ownerTill, hireCashier };
}
