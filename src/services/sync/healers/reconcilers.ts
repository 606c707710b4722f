// Everything that can drift on a device, and what sets it right, in the order of a pass.
import { bookRemainingMoney } from '#db/money-book.ts';
import type { TableName } from '#db/schema/index.ts';
import type { Reach } from '#db/slices.ts';
import type { LocalDb } from '#db/types.ts';
import { firstNumber } from '#lib/values.ts';
import {
  reconcileAllFloorInventoryFromLedger,
  reconcileLocationBalancesFromLedger,
} from '#services/inventory/ledger-reconcile.ts';
import { isBalancesCanonical } from '#services/inventory/stock-authority.ts';
import { legacyLocalToSales } from '#services/sales/projection/legacy-local-to-sales.ts';
import {
  reconcileOnlineSaleFulfillment,
  reconcilePosFulfillmentFromMetadata,
  reconcileSalesSyncedFlag,
} from '#services/sales/projection/reconcile-sales.ts';
import { shouldRunSalesHealers } from '#services/sales/sync-capabilities.ts';
import { lastConfirmedMovement } from '../apply/confirmed-stock.ts';
import { healUnconfirmedTransactionOrphans } from './orphan-heal.ts';
import type { ServerCounts } from './server-counts.ts';

/**
 * A start works from the device's own rows. The comparisons with the cloud belong to the other
 * two.
 */
export type IntegrityTrigger = 'startup' | 'post_sync' | 'manual';

/**
 * There are three outcomes: skipped with a `skipReason`, failed with an `error` and 0 healed, or
 * run with its count. A run that found nothing has 0 and neither text.
 */
export interface ReconcilerResult {
  id: string;
  label: string;
  healed: number;
  skipped: boolean;
  skipReason?: string;
  error?: string;
}

/**
 * `storeId` is null when no outlet is open, and each reconciler must cope with that.
 * `priorResults` holds only those that stand earlier in the list.
 */
export interface RunContext {
  db: LocalDb;
  storeId: string | null;
  trigger: IntegrityTrigger;
  /** How many of the sales to look at. */
  reach: Reach;
  serverCounts: ServerCounts | null;
  priorResults: readonly ReconcilerResult[];
}

export interface Reconciler {
  id: string;
  label: string;
  /** The tables it may change. */
  tables: readonly TableName[];
  /** Without a list it runs for every trigger. */
  triggers?: readonly IntegrityTrigger[];
  /**
   * Returning false records the reconciler as skipped with 'capability_gated'.
   */
  shouldRun?(): boolean;
  /** Returns how many rows it healed. */
  run(context: RunContext): Promise<number>;
}

/**
 * Gives the shared half of an entry, to be spread into it. `check` is also the name of the export
 * that is called, so the two must be renamed together.
 */
const againstCloud = (
  check: 'credit' | 'inventory' | 'balances' | 'catalog',
): Pick<Reconciler, 'triggers' | 'run'> => ({
  triggers: ['post_sync', 'manual'],
  // The module is loaded only when a comparison is due, so a start does not load it from here.
  // Without an outlet there is nothing to compare, and the result is 0.
  run: async ({ storeId, ...context }) =>
    storeId ? (await import('./server-authority.ts'))[check]({ ...context, storeId }) : 0,
});

/**
 * The ledger decides only where the cloud has not spoken. A stock sum among the counts is enough
 * for that, even a sum of 0, and so is a heal by the cloud's snapshot earlier in this pass.
 * Otherwise the ledger could undo what the cloud has just set.
 */
async function healFloorFromLedger({ db, storeId, serverCounts, priorResults }: RunContext): Promise<number> {
  const isCloudsToSay =
    firstNumber(serverCounts?.inventory_quantity_sum) !== null ||
    priorResults.some(({ id, healed }) => id === 'server_inventory_authority' && healed > 0);
  if (isCloudsToSay) return 0;
  let healed = 0;
  // Without an open outlet it goes through all stores on the device. Those whose stock is kept as
  // balances are passed over, since the floor table does not decide there.
  for (const { id } of storeId ? [{ id: storeId }] : await db.all<{ id: string }>('SELECT id FROM stores')) {
    if (await isBalancesCanonical(id, db)) continue;
    // The last confirmed movement is the limit for the replay: what the cloud has already vouched
    // for must not set the stock again.
    healed += (await reconcileAllFloorInventoryFromLedger(db, id, await lastConfirmedMovement(db, id))).healed;
  }
  return healed;
}

/**
 * The counterpart of `healFloorFromLedger` for outlets that keep balances. It needs an open outlet
 * and does not go through the others.
 */
async function healBalancesFromLedger({ db, storeId }: RunContext): Promise<number> {
  if (!storeId || !(await isBalancesCanonical(storeId, db))) return 0;
  return (await reconcileLocationBalancesFromLedger(db, storeId, await lastConfirmedMovement(db, storeId))).healed;
}

/**
 * The order matters: 'inventory_floor_ledger' must come after 'server_inventory_authority', whose
 * result it looks up by that id. Renaming the id here alone would let the ledger overrule the
 * cloud. New entries must declare the tables that they change, because the event after a pass
 * names only those.
 */
export const RECONCILERS: readonly Reconciler[] = [
  {
    id: 'transactions_unconfirmed_orphan_heal',
    label: 'Server-sourced transactions from unconfirmed orphan state',
    tables: ['transactions'],
    // The statement behind it has no condition on the store, so it covers the transactions of all
    // outlets and works without an open one.
    run: ({ db }) => healUnconfirmedTransactionOrphans(db),
  },
  {
    id: 'server_credit_authority',
    label: 'Customer credit from server snapshot',
    tables: ['customers', 'credit_transactions'],
    ...againstCloud('credit'),
  },
  {
    id: 'server_inventory_authority',
    label: 'Floor stock from server inventory snapshot',
    tables: ['inventory', 'products', 'inventory_adjustments'],
    ...againstCloud('inventory'),
  },
  {
    id: 'inventory_floor_ledger',
    label: 'Floor stock from movements ledger',
    tables: ['inventory', 'products'],
    run: healFloorFromLedger,
  },
  {
    id: 'server_balances_authority',
    label: 'Location balances from server snapshot',
    tables: ['inventory_balances', 'inventory_adjustments'],
    ...againstCloud('balances'),
  },
  {
    id: 'balances_ledger_projection',
    label: 'Location balances from movements ledger (offline startup only)',
    tables: ['inventory_balances', 'inventory_adjustments'],
    triggers: ['startup'],
    run: healBalancesFromLedger,
  },
  {
    id: 'server_catalog_authority',
    label: 'Catalog listings from server envelope',
    tables: ['store_products', 'store_product_sell_options'],
    ...againstCloud('catalog'),
  },
  {
    id: 'online_sale_fulfillment',
    label: 'Marketplace sale fulfillment from order header',
    tables: ['sales', 'orders', 'transactions'],
    run: ({ db }) => reconcileOnlineSaleFulfillment(db),
  },
  {
    id: 'pos_fulfillment_metadata',
    label: 'POS fulfillment from transaction metadata',
    tables: ['sales', 'transactions'],
    // `reach` limits the work: 'sample' after a sync cycle, 'all' by hand, and at a start whatever
    // `reachAtStart` decides.
    run: ({ db, reach }) => reconcilePosFulfillmentFromMetadata(db, reach),
  },
  {
    id: 'legacy_local_to_sales',
    label: 'Missing sales from local transactions',
    tables: ['sales', 'sale_items', 'transactions', 'sale_returns'],
    // Needs both the outlet and the reach, and `storeId` may be null here.
    run: ({ db, storeId, reach }) => legacyLocalToSales(db, storeId, null, { reach }),
  },
  {
    id: 'sales_synced_flag',
    label: 'Sales synced flag from transactions',
    tables: ['sales', 'transactions'],
    shouldRun: shouldRunSalesHealers,
    // Takes no `reach`, so the sample chosen for a sync cycle does not narrow it.
    run: ({ db }) => reconcileSalesSyncedFlag(db),
  },
  {
    id: 'money_movements',
    label: 'Money movements of rows from before they were written down',
    tables: ['money_movements'],
    run: ({ db }) => bookRemainingMoney(db),
  },
];
