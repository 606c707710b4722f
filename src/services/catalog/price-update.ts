// Many unit prices changed at once. They are saved in the cloud, and reach every till with its next sync.
import * as v from 'valibot';
import { pick } from '#lib/values.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { checked, flag, listOf, numeric, numericOrNull, textOrNull } from '../cloud/reply.ts';
import { requestSync } from '../outbox/triggers.ts';
import { classifyMoneyCell, draftCents, formatCents } from './money-cells.ts';
import { PRICE_UPDATE_MAX_PRODUCTS, PRICE_UPDATE_MAX_ROWS } from './price-review.ts';
import { sendWaitingCatalogChanges } from './send-waiting-changes.ts';
import { idleTiersNote, type TierPrice } from './units/volume-tiers.ts';

const GridRow = v.looseObject({
  product_id: v.string(),
  product_name: v.string(),
  sku: textOrNull,
  barcode: textOrNull,
  uom_id: v.string(),
  unit_label: v.nullish(v.string(), 'Unit'),
  is_default_sell: flag,
  sell_price_cents: numericOrNull,
  buy_cost_cents: numericOrNull,
  /** Outlets whose own price goes before this one. */
  outlet_prices: listOf(v.object({ store_id: textOrNull, store_name: v.string(), sell_price_cents: numeric })),
  /** What is charged in place of the price while the product is on offer. */
  offer_price_cents: numericOrNull,
  volume_prices: listOf(v.object({ min_quantity: numeric, unit_price_cents: numeric })),
});
type GridRow = v.InferOutput<typeof GridRow>;

export type PriceUpdateRow = GridRow & { key: string; sellDraft: string; costDraft: string };

export interface PriceUpdatePatch {
  product_id: string;
  uom_id: string;
  sell_price_cents?: number;
  buy_cost_cents?: number;
  /** The product's discount ends with this change. */
  end_offer?: boolean;
  /** What the sheet showed. */
  loaded?: { sell_price_cents?: number | null; buy_cost_cents?: number | null };
}

export const tiersOf = ({ volume_prices }: Pick<GridRow, 'volume_prices'>): TierPrice[] =>
  volume_prices.map((tier) => ({ minQuantity: tier.min_quantity, unitPriceCents: tier.unit_price_cents }));

const gridPath = (merchantId: string) => apiPath`/merchants/${merchantId}/price-grid`;

/** Of up to `PRICE_UPDATE_MAX_PRODUCTS` products. */
export async function readPriceGrid(merchantId: string, ids: ReadonlySet<string>): Promise<GridRow[]> {
  const units: GridRow[] = [];
  for (let offset = 0; ; ) {
    const query = { product_ids: [...ids].join(','), limit: PRICE_UPDATE_MAX_ROWS, offset };
    const { rows, total } = await checked(
      v.looseObject({ rows: listOf(GridRow), total: numeric }),
      apiClient.get(withQuery(gridPath(merchantId), query)),
    );
    // A cloud that ignores `product_ids` sends the whole catalog.
    units.push(...rows.filter(({ product_id }) => ids.has(product_id)));
    offset += rows.length;
    if (rows.length === 0 || offset >= total) return units;
  }
}

/** Whole products only, as many as fit. `leftOut` counts the others, and those that are gone. */
export async function loadPriceUpdateRows(merchantId: string, productIds: readonly string[]) {
  const units = await readPriceGrid(merchantId, new Set(productIds.slice(0, PRICE_UPDATE_MAX_PRODUCTS)));
  const rows: PriceUpdateRow[] = [];
  let leftOut = productIds.length;
  for (const ofProduct of Map.groupBy(units, ({ product_id }) => product_id).values()) {
    if (rows.length + ofProduct.length > PRICE_UPDATE_MAX_ROWS) break;
    leftOut -= 1;
    for (const unit of ofProduct) {
      const drafts = { sellDraft: formatCents(unit.sell_price_cents), costDraft: formatCents(unit.buy_cost_cents) };
      rows.push({ ...unit, ...drafts, key: `${unit.product_id}:${unit.uom_id}` });
    }
  }
  return { rows, leftOut };
}

export const cellStatesOf = (row: PriceUpdateRow) => ({
  cost: classifyMoneyCell(row.costDraft, row.buy_cost_cents),
  sell: classifyMoneyCell(row.sellDraft, row.sell_price_cents),
});

/** Counts cells. */
export function summarizePriceUpdate(rows: readonly PriceUpdateRow[]) {
  const states = rows.flatMap((row) => Object.values(cellStatesOf(row)));
  const count = (wanted: string) => states.filter((state) => state === wanted).length;
  return { dirty: count('dirty'), invalidCells: count('invalid') };
}

/** A fixed price stays behind when the product's own rises above it, so its offer grows with each rise. */
export const hidesNewPrice = (offerCents: number | null, newCents: number | null | undefined): boolean =>
  Boolean(offerCents && newCents && offerCents < newCents);

export const isHeldByOffer = (row: PriceUpdateRow): boolean =>
  cellStatesOf(row).sell === 'dirty' && hidesNewPrice(row.offer_price_cents, draftCents(row.sellDraft));

/** Of the new price, if it makes some volume prices useless. */
export const idleTiersOf = (row: PriceUpdateRow): string | null =>
  cellStatesOf(row).sell === 'dirty' ? idleTiersNote(tiersOf(row), draftCents(row.sellDraft)) : null;

/** What becomes of the offers that would hide a new price. */
export type OffersChoice = 'keep' | 'end';

export const buildPriceUpdatePatches = (
  rows: readonly PriceUpdateRow[],
  offers: OffersChoice = 'keep',
): PriceUpdatePatch[] =>
  rows.flatMap((row) => {
    const { cost, sell } = cellStatesOf(row);
    if ([cost, sell].includes('invalid') || ![cost, sell].includes('dirty')) return [];
    const typed = {
      ...(sell === 'dirty' && { sell_price_cents: draftCents(row.sellDraft) }),
      ...(cost === 'dirty' && { buy_cost_cents: draftCents(row.costDraft) }),
    };
    return {
      product_id: row.product_id,
      uom_id: row.uom_id,
      ...typed,
      ...(offers === 'end' && isHeldByOffer(row) && { end_offer: true }),
      loaded: pick(row, Object.keys(typed)),
    };
  });

export async function savePriceUpdate(merchantId: string, changes: PriceUpdatePatch[]): Promise<number> {
  await sendWaitingCatalogChanges();
  const reply = apiClient.patch(gridPath(merchantId), { changes });
  const { updated_count } = await checked(v.looseObject({ updated_count: numeric }), reply);
  requestSync();
  return updated_count;
}
