// A transfer from a warehouse to an outlet's floor, checked against the warehouse's stock before it is made.

import { countText } from '#lib/trade/goods/unit-counts.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { sumBy } from '#lib/values.ts';
import { getWarehouseStockByLocation } from '../inventory/location-stock.ts';
import { getFloorLocationId } from '../inventory/locations.ts';
import { toBaseQuantity } from '../inventory/packaging.ts';
import { StockRefusal } from '../inventory/stock-entry.ts';
import { createFromPaper, hasMoved } from './create-paper.ts';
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
import { cancelTransfer, createTransfer, getTransfer } from './transfers.ts';

export type TransferLine = FormLine;

/**
 * What a line takes over from its product: the units that a warehouse handles, beginning with the largest. It stands in
 * the largest of which there is at least one.
 */
export async function transferLineOf(product: FormProduct, have = 0) {
  // Largest first, as the choice of unit below relies on that order; units of equal size follow
  // their display order.
  const handled = (await readLiveUnits(product, 'Failed to fetch UOM stack, defaulting to base'))
    .filter((row) => row.warehouse_enabled)
    .sort((a, b) => b.conversion_factor - a.conversion_factor || a.display_order - b.display_order);
  // With no unit to offer, or none readable, the stand-by steps in, so the list holds at least
  // one.
  const [first = { ...standByUnit(product), uom_name: 'Unit' }, ...others]: LineUnit[] = handled;
  const uomList = [first, ...others];
  // Takes the first that fits. With units of 24, 6 and 1 and a stock of 10, the 24 is too large
  // and the line stands in the 6. With a stock of 0 none fits, and the largest is taken.
  const unit = uomList.find((each) => factorOf(each) <= have) ?? first;
  return { product, uomList, uomId: unit.uom_id };
}

/**
 * Steps through the units and starts over after the last. An id that is not in the list is found
 * at -1, so the next is the first unit.
 */
export const nextUnitId = ({ uomList, uomId }: TransferLine): string =>
  uomList[(uomList.findIndex((unit) => unit.uom_id === uomId) + 1) % uomList.length]?.uom_id ?? uomId;

const baseOf = (line: TransferLine) => toBaseQuantity(line.qty ?? 0, factorOf(unitOfLine(line)));

const amountOf = (line: TransferLine) => countText({ quantity: line.qty ?? 0, unit: unitName(unitOfLine(line)) });

/**
 * No hint while the quantity is null, 0 or NaN. A negative `have` leaves out the warehouse's part
 * of the text.
 */
export function transferHint(line: TransferLine, have: number): string | null {
  if (!line.product || !line.uomId || !line.qty) return null;
  return `${amountOf(line)} → ${baseOf(line)} base units to floor${have < 0 ? '' : ` · warehouse has ${have} base`}`;
}

export interface TransferForm {
  storeId: string;
  sourceId: string | null;
  destinationStoreId: string | null;
  notes: string;
  lines: readonly TransferLine[];
}

/**
 * Serves `createFromPaper` as its `cancel`. Whatever it throws stops the save before a new
 * transfer is made, so a shipped one is not booked a second time.
 */
async function withdraw(id: string): Promise<void> {
  try {
    await cancelTransfer(id);
  } catch (error) {
    if (!hasMoved(error)) throw error;
    throw new StockRefusal(
      'Already shipped',
      'An earlier try has arrived, and somebody has shipped it as it was typed then. Discard this one, and begin a new transfer for the rest.',
    );
  }
}

/** With the same `formKey`, pressing again after a lost answer makes no second transfer. */
export async function saveNewTransfer(
  { storeId, sourceId, destinationStoreId, notes, lines }: TransferForm,
  formKey: string,
) {
  const invalid = (message: string) => new StockRefusal('Validation', message);
  if (!sourceId) throw invalid('Please select a source warehouse');
  if (!destinationStoreId) throw invalid('Please select a destination store');
  if (lines.length === 0) throw invalid('Please add items to transfer');
  // Besides dropping incomplete rows, this narrows `product` to one that is not null for the code
  // below. Any row dropped here makes the count differ, and the whole transfer is refused.
  const complete = lines.flatMap(({ product, ...line }) =>
    product && line.uomId && !lineQtyError({ ...line, product }) ? { ...line, product } : [],
  );
  if (complete.length < lines.length) throw invalid('Please modify or remove incomplete rows (Product, UOM, Qty > 0)');

  const stock = await getWarehouseStockByLocation(sourceId);
  for (const [index, { product }] of complete.entries()) {
    // Lines of the same product draw on the same stock, so each is checked with those above it.
    // Against a stock of 30, lines of 24 and 10 would each pass alone; here the second is refused
    // at 34.
    const soFar = complete.slice(0, index + 1).filter((line) => line.product.id === product.id);
    const [needed, have] = [toBaseQuantity(sumBy(soFar, baseOf), 1), stock.get(product.id) ?? 0];
    if (needed <= have) continue;
    throw new StockRefusal(
      'Insufficient Stock',
      `Not enough stock at warehouse for ${product.name}. ${soFar.map(amountOf).join(' + ')} = ${needed} base units; have ${have}.`,
    );
  }

  const floorId = await getFloorLocationId(destinationStoreId);
  if (!floorId) throw invalid('Destination store has no retail floor location yet. Sync and try again.');
  // `createFromPaper` builds the key from this object's JSON. A value that differs from try to
  // try, such as a time, would keep a repeat from being recognised as the same form.
  const transfer = {
    source_store_id: storeId,
    destination_store_id: destinationStoreId,
    source_location_id: sourceId,
    destination_location_id: floorId,
    notes,
    items: complete.map(({ product, uomId, qty }) => ({ ...itemOfLine(product, uomId), quantity: qty ?? 0 })),
  };
  // The id of a cancelled transfer goes into the key as well, so the second call gets a key of its
  // own and not the cancelled transfer again.
  const make = (earlier?: string) =>
    createFromPaper({ paper: formKey, form: transfer, earlier, create: createTransfer, cancel: withdraw });
  // Should the status check below fail, the transfer exists all the same: pressing again with an
  // unchanged form sends the same key and gets it back.
  const made = await make();
  // A repeat gets the first answer, but somebody may have cancelled that transfer since.
  return (await getTransfer(made.id)).status === 'cancelled' ? make(made.id) : made;
}
