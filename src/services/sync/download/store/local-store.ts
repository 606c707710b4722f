// An outlet that was just set up on this device can be used at once, without a download.
import { withDbTransaction } from '#db/transaction.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { openApplyContext } from '../../apply/apply-change.ts';
import { applyMappedRows } from '../../apply/mapped-row.ts';
import { runForEach } from '../../apply/stored-rows.ts';
import type { ImportRun, Rows } from '../import/import-run.ts';
import { ownMembership, writeMembers } from '../import/members.ts';
import { importOutlet } from '../import/outlet.ts';

/**
 * Lowercases the category, turns each run of other characters into one hyphen and trims the ends,
 * so "Rice & Grains" gives "cat-rice-grains". A category without usable text gives null.
 */
function shelfLabelIdOf({ category }: JsonRecord): string | null {
  const slug = firstText(category)
    ?.toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  // Text made only of other characters, such as "***", shrinks to an empty slug and lands in
  // "cat-uncategorized". That differs from no text at all, which leaves the product without a
  // label.
  return slug === undefined ? null : `cat-${slug || 'uncategorized'}`;
}

async function upsertSampleProducts({ db, storeId, now }: ImportRun, samples: Rows): Promise<void> {
  const products = samples.map((sample) => ({
    ...sample,
    store_id: storeId,
    shelf_label_id: shelfLabelIdOf(sample),
    low_stock_threshold: sample.low_stock_threshold ?? DEFAULT_LOW_STOCK_THRESHOLD,
    is_active: 1,
  }));
  // Labels go in before the products that carry their ids. Two samples may share a slug, as "Soft
  // drinks" and "soft-drinks" do; OR IGNORE then keeps the first name instead of failing the whole
  // setup.
  await runForEach(
    db,
    'INSERT OR IGNORE INTO product_categories (id, store_id, name) VALUES (?, ?, ?)',
    products.filter((product) => product.shelf_label_id),
    ['shelf_label_id', 'store_id', 'category'],
  );
  await applyMappedRows(db, 'products', products, {}, now);
  const stock = samples.map((sample) => ({
    product_id: sample.id,
    store_id: storeId,
    quantity: sample.stock_quantity,
  }));
  await applyMappedRows(db, 'inventory', stock, {}, now);
}

export function bootstrapStore(
  store: { id: string },
  { owner, sampleProducts = [] }: { owner?: { id: string; role?: string | null }; sampleProducts?: Rows } = {},
): Promise<void> {
  const storeId = store.id;
  // One transaction holds the outlet, its owner and the samples, so a failure in any step leaves
  // no half-made outlet behind.
  return withDbTransaction(
    async (db) => {
      const run = { ...(await openApplyContext(db, storeId)), storeId };
      await importOutlet(run, store, null);
      // A null or absent role becomes "owner", while any other value is kept as given.
      if (owner) await writeMembers(run, [{ ...ownMembership(storeId, owner.id, owner.role ?? 'owner'), user: owner }]);
      await upsertSampleProducts(run, sampleProducts);
    },
    {
      source: 'bootstrap',
      reason: `bootstrapStore:${storeId}`,
    },
  );
}
