// What is said and shown once a delivery is in.
import { formatSlipTime } from '#lib/calendar/index.ts';
import {
  type BayloftPlace,
  type BayloftProduct,
  type BayloftSupplier,
  byId,
  MOCK_PLACES,
  MOCK_PRODUCTS,
  MOCK_SUPPLIERS,
} from './model.ts';
import {
  formatReceiveCost,
  inheritReceiveSupplier,
  type ReceiveLine,
  receiveGrandTotalGhs,
  receiveLineBaseQty,
  receiveLinesWithQty,
  receiveLineTotalGhs,
  receiveProductOf,
} from './receive-lines.ts';
import { stockDetailLabel } from './unit-words.ts';

export interface ReceiveReceiptLine {
  productName: string;
  qtyLabel: string;
  placeName: string;
  supplierName: string;
  /** Missing for those who do not see what goods cost. */
  totalLabel?: string;
}

export interface ReceiveReceipt {
  id: string;
  invoiceRef: string;
  when: string;
  actor: string;
  grandTotalLabel?: string;
  lines: ReceiveReceiptLine[];
}

export interface ReceiptLists {
  products?: readonly BayloftProduct[];
  places?: readonly BayloftPlace[];
  suppliers?: readonly BayloftSupplier[];
}

export type ReceiptGoods = Pick<ReceiveLine, 'productId' | 'placeId' | 'supplierId'>;

/**
 * Trimming comes before the `Set`, so "Main " and "Main" count as one name. Blank names drop out,
 * and the rest keep the order in which they first came.
 */
const distinct = (names: readonly string[]) => [...new Set(names.map((name) => name.trim()).filter(Boolean))];

/**
 * One name is spelled out and several are only counted: two lines from different suppliers into
 * Floor, invoice "INV-7", give "Received INV-7 from 2 suppliers into Floor." With no supplier name
 * left it says "supplier", and with no place name the "into" part is left out.
 */
export function receiveSavedMessage(saved: { invoiceRef: string; supplierNames: string[]; placeNames: string[] }) {
  const [suppliers, places] = [distinct(saved.supplierNames), distinct(saved.placeNames)];
  const from = suppliers.length > 1 ? `${suppliers.length} suppliers` : (suppliers[0] ?? 'supplier');
  const into = places.length > 1 ? `${places.length} places` : places[0];
  return `Received ${saved.invoiceRef.trim() || 'stock'} from ${from}${into ? ` into ${into}` : ''}.`;
}

/**
 * An id that is not in the lists never stops the receipt. The product then shows its id and the
 * bare base quantity, while the place and the supplier fall back to a general word.
 */
export function receiptLine(
  goods: ReceiptGoods,
  baseQty: number,
  totalGhs: number | null,
  lists: ReceiptLists,
): ReceiveReceiptLine {
  const { products = MOCK_PRODUCTS, places = MOCK_PLACES, suppliers = MOCK_SUPPLIERS } = lists;
  const product = byId(products, goods.productId);
  return {
    productName: product?.name ?? goods.productId,
    qtyLabel: product ? stockDetailLabel(product, baseQty) : String(baseQty),
    placeName: byId(places, goods.placeId)?.name ?? 'Warehouse',
    supplierName: byId(suppliers, goods.supplierId)?.name ?? 'Supplier',
    totalLabel: formatReceiveCost(totalGhs),
  };
}

interface SavedLines extends ReceiptLists, Pick<ReceiveReceipt, 'id' | 'invoiceRef' | 'actor'> {
  receivedAt: string;
  lines: readonly ReceiveLine[];
  headerSupplierId?: string;
  seesCost?: boolean;
}

export function buildReceiveReceiptFromLines(saved: SavedLines): ReceiveReceipt {
  const { id, invoiceRef, actor, products, seesCost = true } = saved;
  // The lines and the grand total are both worked out from `kept`, so a line dropped here is
  // missing from the sum as well. The header's supplier is handed on at this point, before any
  // name is looked up.
  const kept = inheritReceiveSupplier(receiveLinesWithQty(saved.lines, products), saved.headerSupplierId);
  const lines = kept.map((line) => {
    const product = receiveProductOf(line, products);
    const shown = receiptLine(line, receiveLineBaseQty(product, line), receiveLineTotalGhs(product, line), saved);
    // The label is cleared and not set to an empty text, because the slip leaves a cost row out
    // only where the label is missing.
    return seesCost ? shown : { ...shown, totalLabel: undefined };
  });
  const grandTotalLabel = seesCost ? formatReceiveCost(receiveGrandTotalGhs(kept, products)) : undefined;
  return { id, invoiceRef, actor, when: formatSlipTime(saved.receivedAt), grandTotalLabel, lines };
}
