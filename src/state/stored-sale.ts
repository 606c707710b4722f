import { nowIso } from '#lib/time.ts';
import { asRecord, asRecords, isRecord, type JsonRecord } from '#lib/values.ts';
import {
  type CartActiveVisit,
  type CartCheckout,
  type CartItem,
  HUB_ACTIONS,
  type LiveSale,
  type SoldCart,
} from './cart-types.ts';

// A sale as it comes back from storage: whatever is damaged is left out.

export const storedText = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

const isLine = (entry: JsonRecord): entry is JsonRecord & CartItem => typeof entry.id === 'string';

function parseVisit(stored: JsonRecord): CartActiveVisit | null {
  const { visitId, customerId } = stored;
  if (typeof visitId !== 'string' || typeof customerId !== 'string') return null;
  return {
    visitId,
    customerId,
    customerName: storedText(stored.customerName),
    startedAt: storedText(stored.startedAt) ?? nowIso(),
    bagLocationId: storedText(stored.bagLocationId) ?? null,
    hubAction: HUB_ACTIONS.find((action) => action === stored.hubAction),
  };
}

const parseCheckout = (stored: JsonRecord): CartCheckout => ({
  customerId: storedText(stored.customerId) ?? null,
  fulfillmentMode: stored.fulfillmentMode === 'deliver_later' ? 'deliver_later' : 'take_now',
  fulfillSourceType: stored.fulfillSourceType === 'warehouse' ? 'warehouse' : 'floor',
  fulfillSourceLocationId: storedText(stored.fulfillSourceLocationId) ?? null,
  note: storedText(stored.note),
});

export const parseStoredSale = ({
  saleId,
  items,
  checkout,
  pendingOrder: order,
  activeVisit,
}: JsonRecord): LiveSale => ({
  saleId: storedText(saleId) ?? null,
  items: asRecords(items).filter(isLine),
  checkout: parseCheckout(asRecord(checkout)),
  pendingOrder: isRecord(order)
    ? { customerId: storedText(order.customerId), customerName: storedText(order.customerName) }
    : null,
  activeVisit: parseVisit(asRecord(activeVisit)),
});

export function parseSoldCart(stored: unknown): SoldCart | null {
  const { saleId, quantities, isReceiptOpen } = asRecord(stored);
  const known = Object.entries(asRecord(quantities)).filter((entry): entry is [string, number] =>
    Number.isFinite(entry[1]),
  );
  return typeof saleId === 'string'
    ? { saleId, quantities: Object.fromEntries(known), isReceiptOpen: isReceiptOpen === true }
    : null;
}
