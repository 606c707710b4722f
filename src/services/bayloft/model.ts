// One outlet's stock, as every Bayloft screen sees it. Quantities are base units; what ends in Ghs is cedis, not cents,
// or another outlet's naira.
import { dollarsToCents, formatCurrency, knownCurrency } from '#lib/money.ts';
import { oncePer } from '#lib/once-per.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { classifyStockStatus } from '#lib/trade/goods/stock-status.ts';
import { sumBy } from '#lib/values.ts';
import { useAuthStore } from '#state/auth-store.ts';

export interface BayloftPlace {
  id: string;
  name: string;
  code: string;
  locationType: 'floor' | 'warehouse' | 'agent_bag';
  isSellable: boolean;
  scopeTag?: string | null;
}

export interface BayloftUnit {
  id: string;
  label: string;
  /** Base units in one of this unit. */
  factor: number;
  isFractional?: boolean;
  buyCostGhs?: number | null;
  /** Reckoned from the base unit's, which it follows. */
  costIsAuto?: boolean;
}

export interface BayloftProduct {
  id: string;
  name: string;
  sku: string;
  barcode: string;
  unitCostGhs: number;
  unitPriceGhs: number;
  reorderFloor: number;
  uoms: [BayloftUnit, ...BayloftUnit[]];
  imageUrl?: string | null;
  imageThumbnailUrl?: string | null;
  imagePath?: string | null;
}

export interface BayloftSupplier {
  id: string;
  name: string;
  area: string;
}

export type PlaceQty = Record<string, number>;

/** By product, then by place. */
export type BayloftBalances = Record<string, PlaceQty>;

export type BayloftDocType =
  'opening' | 'count' | 'receive' | 'transfer' | 'sale' | 'return' | 'void' | 'correction' | 'write_off';

export interface Whereabouts {
  placeId?: string;
  fromPlaceId?: string;
  toPlaceId?: string;
}

export interface BayloftDocumentLine extends Whereabouts {
  productId: string;
  /** Signed. */
  qty: number;
  /** Of the Isolation Depot, which is none of the snapshot's places. */
  placeName?: string;
  /** Where it differs from the document's: goods that one sent yesterday and another received today. */
  at?: string;
  actor?: string;
  supplierId?: string;
  uomId?: string;
  unitCostGhs?: number | null;
  lineTotalGhs?: number | null;
  systemQty?: number;
  countedQty?: number;
  varianceQty?: number;
  varianceValueGhs?: number;
}

/** The ledger rows that share a reference. */
export interface BayloftDocument extends Whereabouts {
  id: string;
  type: BayloftDocType;
  /** The reason that somebody chose, where there is more to say than the type. */
  title?: string;
  at: string;
  actor: string;
  note?: string;
  lines: BayloftDocumentLine[];
  supplierId?: string;
  referenceNumber?: string;
  totalCostGhs?: number;
  party?: string;
  returnKind?: 'supplier' | 'customer';
  countedBy?: string;
  postedBy?: string;
}

/** As much of a document as tells which products have been where. */
export interface StockRecord extends Whereabouts {
  lines: readonly (Whereabouts & { productId: string })[];
}

export interface BayloftSnapshot {
  storeId: string;
  merchantId: string | null;
  actorUserId: string | null;
  actorName: string;
  floor: BayloftPlace | null;
  locations: BayloftPlace[];
  products: BayloftProduct[];
  balances: BayloftBalances;
  /** The recent ones only, newest first. */
  documents: BayloftDocument[];
  /** What has been at a place and is gone. The opening rules take these: `documents` forgets a sold-out product within days. */
  stockRecords: StockRecord[];
}

export type BayloftStockStatus = 'ok' | 'low' | 'empty';
export type StockQtyFilter = 'all' | 'hide-zeros' | 'zeros-only';

// What a function takes when it is given no list. The screens always pass the snapshot's.
export const FLOOR_ID = 'floor';
export const MOCK_PLACES: readonly BayloftPlace[] = [
  { id: FLOOR_ID, name: 'Floor', code: 'floor', locationType: 'floor', isSellable: true },
];
export const MOCK_PRODUCTS: readonly BayloftProduct[] = [];
export const MOCK_SUPPLIERS: readonly BayloftSupplier[] = [];

const indexOf = oncePer((items: readonly { id: string }[]) => new Map(items.map(({ id }, at) => [id, at])));

/** Every line of a paper looks its product up at every key, in a list that may hold tens of thousands. */
export const byId = <Item extends { id: string }>(items: readonly Item[], id: string | null | undefined) =>
  items[indexOf(items).get(id ?? '') ?? -1];

export const productUoms = (product: BayloftProduct): BayloftProduct['uoms'] => product.uoms;

export const productAllowsPartQuantities = ({ uoms }: BayloftProduct): boolean =>
  uoms.some((unit) => unit.isFractional);

export const baseUom = ({ uoms }: BayloftProduct): BayloftUnit => uoms.find(({ factor }) => factor === 1) ?? uoms[0];

export const uomById = (product: BayloftProduct, uomId: string | undefined) => byId(product.uoms, uomId);

export const qtyAt = (balances: BayloftBalances, productId: string, placeId: string): number =>
  balances[productId]?.[placeId] ?? 0;

export const qtyTotal = (balances: BayloftBalances, productId: string): number =>
  roundQuantity(sumBy(Object.values(balances[productId] ?? {}), (quantity) => quantity));

export const emptyPlaceQty = (): PlaceQty => ({});

const STATUSES = { in_stock: 'ok', low_stock: 'low', out_of_stock: 'empty' } as const;
export const stockStatus = (quantity: number, reorderFloor: number): BayloftStockStatus =>
  STATUSES[classifyStockStatus(quantity, reorderFloor)];

const STATUS_LABELS = { ok: 'In stock', low: 'Low', empty: 'Empty' };
export const statusLabel = (status: BayloftStockStatus): string => STATUS_LABELS[status];

const STATUS_TONES = { ok: 'success', low: 'warning', empty: 'danger' } as const;
export const stockStatusBadgeTone = (status: BayloftStockStatus) => STATUS_TONES[status];

/** Negative stock is no zero: it needs a look, so "hide-zeros" keeps it. */
export const matchesStockQtyFilter = (quantity: number, filter: StockQtyFilter): boolean =>
  filter === 'all' || (quantity === 0) === (filter === 'zeros-only');

export const roundMoney = (ghs: number): number => ghsMajorToCents(ghs) / 100;

/** In the outlet's currency, as the amounts are. */
export const formatGhs = (ghs: number): string =>
  formatCurrency(ghsMajorToCents(ghs), knownCurrency(useAuthStore.getState().selectedStore?.currency_code));

export const ghsMajorToCents = (ghs: number): number => (Number.isFinite(ghs) ? dollarsToCents(ghs) : 0);

/** In the order in which they can be chosen. */
const DOC_TYPE_LABELS: Record<BayloftDocType, string> = {
  receive: 'Receive',
  transfer: 'Transfer',
  sale: 'Sale',
  count: 'Count',
  return: 'Return',
  void: 'Void',
  correction: 'Correction',
  write_off: 'Write-off',
  opening: 'Opening stock',
};
export const DOC_TYPES = Object.keys(DOC_TYPE_LABELS) as BayloftDocType[];
export const docTypeLabel = (type: BayloftDocType): string => DOC_TYPE_LABELS[type];
