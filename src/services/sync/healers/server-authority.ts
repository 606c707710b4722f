// The checks that compare the device with the cloud's figures. Loaded after the first cycle, not at start.
import { createFollower } from '#db/following.ts';
import type { TableName } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { isBalancesCanonical } from '#services/inventory/stock-authority.ts';
import { confirmStock } from '../apply/confirmed-stock.ts';
import { downloadWhatIsMissing, refreshCatalogFromServer } from './catalog-refresh.ts';
import { refreshCreditFromServer } from './credit-refresh.ts';
import type { RunContext } from './reconcilers.ts';
import type { RefreshOptions, RefreshOutcome } from './refresh.ts';
import { refreshBalancesFromServer, refreshFloorInventoryFromServer } from './stock-refresh.ts';

type Context = RunContext & { storeId: string };

interface Comparison {
  /** What it compares of the cloud's counts. */
  figures: string[];
  /** Of the tables it reads, those whose changes are no reason to compare again. */
  leaves?: TableName[];
  refresh(storeId: string, options: RefreshOptions): Promise<RefreshOutcome>;
  onAgreement?(db: LocalDb, storeId: string): Promise<void>;
}

/** Comparing means reading a whole table, so it is done again only once either side has changed. */
function compareWhenChanged({ figures, leaves = [], refresh, onAgreement }: Comparison) {
  const device = createFollower(leaves);
  let changes = 0;
  let agreedOn = '';
  device.changed.subscribe(({ reason }) => {
    if (!reason.startsWith('local-integrity:')) changes += 1;
  });
  return async (context: Context): Promise<number> => {
    const { storeId, serverCounts, trigger } = context;
    const force = trigger === 'manual';
    const theirs = figures.map((name) => serverCounts?.[name]);
    // A change that is made during the comparison was not compared.
    const state = JSON.stringify([storeId, theirs, changes]);
    if (!force && state === agreedOn) return 0;
    const { applied, skipped, skipReason } = await refresh(storeId, { serverCounts, force, reading: device.read });
    if (skipped && skipReason !== 'no_drift') return 0;
    agreedOn = state;
    if (!skipped || theirs.every((figure) => figure != null))
      await device.read(async (db) => onAgreement?.(db, storeId));
    return applied;
  };
}

export const credit = compareWhenChanged({
  figures: ['customers_credit_balance_sum', 'customers_with_due'],
  refresh: refreshCreditFromServer,
});

const compareInventory = compareWhenChanged({
  figures: ['inventory', 'inventory_quantity_sum'],
  refresh: refreshFloorInventoryFromServer,
  onAgreement: confirmStock,
});

const compareBalances = compareWhenChanged({
  figures: ['inventory_balances_floor_count', 'inventory_balances_floor_quantity_sum'],
  refresh: refreshBalancesFromServer,
  onAgreement: confirmStock,
});

const compareCatalog = compareWhenChanged({
  figures: ['products', 'products_id_digest'],
  // Every sale changes it, and a product that stops selling changes the cloud's figures too.
  leaves: ['products'],
  refresh: refreshCatalogFromServer,
});

export const inventory = async (context: Context): Promise<number> =>
  (await isBalancesCanonical(context.storeId)) ? 0 : compareInventory(context);

export const balances = async (context: Context): Promise<number> =>
  (await isBalancesCanonical(context.storeId)) ? compareBalances(context) : 0;

export async function catalog(context: Context): Promise<number> {
  const applied = await compareCatalog(context);
  await downloadWhatIsMissing(context.storeId);
  return applied;
}
