// A supplier's delivery, typed in buy units and posted to a warehouse.

import { newSyncUuid } from '#lib/ids.ts';
import { wholeCents } from '#lib/money.ts';
import { nowMs } from '#lib/time.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { listSellableColumns } from '../catalog/product-list.ts';
import { isDoubtfulCost, type NewCost } from '../catalog/units/unit-economics.ts';
import { StockRefusal } from '../inventory/stock-entry.ts';
import { cancelConsignment, createConsignment, receiveConsignment } from './consignments.ts';
import { createFromPaper } from './create-paper.ts';
import {
  type FormLine,
  type FormProduct,
  factorOf,
  itemOfLine,
  type LineUnit,
  lineQtyError,
  readLiveUnits,
  standByUnit,
  unitOfLine,
} from './form-lines.ts';
import { requireMoved } from './server-adjustments.ts';

export interface ReceiveLine extends FormLine {
  /** In cents, for one buy unit. Null while none is typed, NaN for a text that is no amount. */
  cost: number | null;
}

/** Of the selling price, for a product whose cost nobody has entered. */
const GUESSED_COST_SHARE = 0.7;

export const isReceived = (status: string | null): boolean => status?.toLowerCase() === 'received';

export const isPending = (status: string | null): boolean =>
  ['', 'draft', 'ordered'].includes(status?.toLowerCase() ?? '');

export function entryStatusLabel(status: string | null): string {
  if (!status || isPending(status)) return 'Pending';
  if (isReceived(status)) return 'Received';
  return status.toLowerCase() === 'cancelled' ? 'Cancelled' : status.toUpperCase();
}

export function buyUnitCostCents(unit: LineUnit | undefined, units: readonly LineUnit[], product: FormProduct): number {
  const costOf = (each: LineUnit) => each.buy_cost_cents ?? 0;
  if (unit && costOf(unit) > 0) return Math.round(costOf(unit));
  const sibling = unit && units.find((each) => costOf(each) > 0 && each.conversion_factor > 0);
  const ownCost = Math.max(0, product.cost_cents ?? 0) || Math.max(0, product.price_cents ?? 0) * GUESSED_COST_SHARE;
  return Math.round((sibling ? costOf(sibling) / sibling.conversion_factor : ownCost) * factorOf(unit));
}

export const inBuyUnit = (unit: LineUnit, units: readonly LineUnit[], product: FormProduct) => ({
  uomId: unit.uom_id,
  cost: buyUnitCostCents(unit, units, product),
});

/** Prices are dear to read for a whole catalog, so each line asks for its own. */
async function withPrice(storeId: string, product: FormProduct): Promise<FormProduct> {
  const [listed] = await listSellableColumns(storeId, ['price_cents'], [product.id]);
  return { ...product, ...listed };
}

/** What a line takes over from its product: the buy units, the usual one and its cost. */
export async function receiveLineOf(storeId: string, chosen: FormProduct) {
  const [product, live] = await Promise.all([
    withPrice(storeId, chosen),
    readLiveUnits(chosen, '[ConsignmentFormScreen] Falling back to base UOM'),
  ]);
  const bought = live.filter((row) => row.allow_buying);
  // Loose goods come by weight too: 47.5 kg are no number of sacks.
  const loose = live.find((row) => row.conversion_factor === 1 && row.is_fractional && !row.allow_buying);
  const standBy = { ...standByUnit(product), uom_name: 'Base Unit', uom_abbr: 'base', is_default_buy: true };
  const uomList: LineUnit[] = bought.length > 0 ? [...bought, ...(loose ? [loose] : [])] : [standBy];
  const unit =
    bought.find((row) => row.is_default_buy) ??
    bought.find((row) => row.conversion_factor === 1) ??
    bought[0] ??
    standBy;
  return { product, uomList, ...inBuyUnit(unit, uomList, product) };
}

export const lineCostError = (cost: number | null): string | undefined =>
  cost === null || Number.isNaN(cost) ? 'Enter a cost' : undefined;

/** What the line makes of the product's cost, where that is hardly meant. */
export function doubtfulCostOf(line: ReceiveLine): NewCost | null {
  const [{ product, uomList, cost }, unit] = [line, unitOfLine(line)];
  if (!product || !cost) return null;
  const isKnown = (product.cost_cents ?? 0) > 0 || uomList.some((each) => (each.buy_cost_cents ?? 0) > 0);
  const ofOne = (cents: number) => Math.round(cents / factorOf(unit));
  const last = isKnown ? ofOne(buyUnitCostCents(unit, uomList, product)) : null;
  const made = { cost: ofOne(cost), last, price: product.price_cents ?? null };
  return isDoubtfulCost(made) ? made : null;
}

export const lineTotalCents = ({ qty, cost }: ReceiveLine): number => wholeCents((qty ?? 0) * (cost ?? 0));

export function receiveHint(line: ReceiveLine): string | null {
  const [unit, quantity] = [unitOfLine(line), line.qty || 0];
  const base = Number((quantity * factorOf(unit)).toFixed(3));
  if (!line.product || base <= 0 || factorOf(unit) <= 1) return null;
  return `${countText({ quantity, unit: unitName(unit) })} → ${base} base units into warehouse`;
}

export interface ReceiveForm {
  storeId: string | undefined;
  supplierId: string | null;
  destinationId: string | null;
  reference: string;
  expectedDate: string;
  lines: readonly ReceiveLine[];
  /** False where the costs were not shown. The delivery is then entered at those of the catalog, and none is guessed. */
  seesCost?: boolean;
}

/** One for each form. It lets a second press go on where the first one stopped. */
export interface ReceiveProgress {
  key: string;
  reference?: string;
  entryId?: string;
}

function catalogCost(line: ReceiveLine): number | null {
  const unit = unitOfLine(line);
  return unit?.buy_cost_cents || (factorOf(unit) === 1 && line.product?.cost_cents) || null;
}

/** What the form is sent as. Throws what is missing in it. */
export function checkedEntry({
  storeId,
  supplierId,
  destinationId,
  expectedDate,
  lines,
  seesCost = true,
}: ReceiveForm) {
  const refusal = (message: string) => new StockRefusal('Error', message);
  if (!supplierId) throw refusal('Please select a supplier');
  if (!destinationId) throw refusal('Please select a destination warehouse');
  const filled = lines.flatMap(({ product, ...line }) => (product ? { ...line, product } : []));
  const wrong = filled.filter((line) => lineQtyError(line) || (seesCost && lineCostError(line.cost)));
  const [problem] = wrong.flatMap((line) => {
    const reason = line.qty && lineQtyError(line);
    return reason ? `${line.product.name}: ${reason}.` : [];
  });
  if (problem) throw refusal(problem);
  if (wrong.length === filled.length) throw refusal('Please add at least one valid item');
  if (wrong.length > 0) {
    throw refusal(`Give each line a quantity above 0${seesCost ? ' and a cost' : ''}, or remove it.`);
  }
  if (!storeId) throw refusal('No store selected');
  if (filled.some(({ product, uomId }) => !product.id || !uomId)) throw refusal('Items missing UOM or Product ID');
  return {
    store_id: storeId,
    supplier_id: supplierId,
    expected_delivery_date: expectedDate || null,
    destination_location_id: destinationId,
    items: filled.map((line) => ({
      ...itemOfLine(line.product, line.uomId),
      quantity_ordered: line.qty ?? 0,
      cost_per_unit: seesCost ? line.cost : catalogCost(line),
    })),
  };
}

export const postReceiveEntry = (id: string): Promise<void> => requireMoved(receiveConsignment(id));

/** Opens the form again: what is then saved takes the place of the entry. Fails once that was received. */
export async function withdrawEntry(progress: ReceiveProgress): Promise<void> {
  if (progress.entryId) await cancelConsignment(progress.entryId);
  Object.assign(progress, { entryId: undefined, key: newSyncUuid() });
}

/** Creates the entry and posts it. Once `progress` has its id, the form is no longer read. */
export async function saveReceiveEntry(form: ReceiveForm, progress: ReceiveProgress): Promise<void> {
  if (!progress.entryId) {
    const checked = checkedEntry(form);
    progress.reference ??= `PO - ${nowMs()}`;
    const entry = { ...checked, reference_number: form.reference.trim() || progress.reference };
    const made = await createFromPaper({
      paper: progress.key,
      form: entry,
      create: createConsignment,
      cancel: cancelConsignment,
    });
    progress.entryId = made.id;
  }
  await postReceiveEntry(progress.entryId);
}
