import type { WordOf } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import type { JsonRecord } from '#lib/values.ts';

export type PriceSource = WordOf<'transaction_items', 'price_source'>;

export interface LocalSaleLine {
  id?: string;
  /** Null for a line that names no product of the catalog. */
  productId: string | null;
  productName: string;
  /** In the chosen unit. */
  quantity: number;
  selectedQuantity?: number;
  /** In stock units. */
  baseQuantity?: number;
  conversionFactor?: number;
  selectedUomId?: string | null;
  selectedUomName?: string | null;
  selectedUomAbbreviation?: string | null;
  unitPriceCents: number;
  subtotalCents: number;
  taxCents?: number;
  priceSource?: PriceSource | null;
  publicUnitPriceCents?: number | null;
  priorUnitPriceCents?: number | null;
  unitCostCents?: number | null;
  agreedApproverUserId?: string | null;
  agreedApprovedAt?: string | null;
  metadata?: JsonRecord | null;
}

export interface LocalSaleInput {
  transactionId: string;
  storeId: string;
  cashierId?: string | null;
  customerId?: string | null;
  visitId?: string | null;
  subtotalCents: number;
  taxCents: number;
  totalCents: number;
  discountCents?: number;
  taxBreakdown?: object | null;
  currency?: string;
  paymentMethod: PaymentMethodId;
  paymentStatus: 'completed' | 'pending';
  paymentRef?: string | null;
  notes?: string | null;
  amountReceivedCents?: number;
  changeDueCents?: number;
  metadata?: JsonRecord | null;
  items: LocalSaleLine[];
  partnerId?: string | null;
  priceBookId?: string | null;
  createdAt: string;
  updatedAt: string;
  /** For goods that leave later: their stock is taken when they are packed. */
  skipInventoryDeduction?: boolean;
  fulfillmentStatus?: string;
  lifecycleStatus?: 'open' | 'completed';
  agreedPriceApproval?: JsonRecord | null;
  /** Runs before the commit, so what it writes on `db` is saved or rolled back with the sale. */
  inTransaction?: (db: LocalDb) => Promise<void>;
}

export interface TransactionOutboxPayload {
  type: 'transaction';
  /** Only on the upload of a new sale: the cloud answers a key that it knows with its first answer. */
  idempotency_key?: string;
  /** When its payment was begun, by the clock of this device. */
  begun_at?: string;
  transaction: JsonRecord;
  items: JsonRecord[];
  /** Always empty: stock travels in entries of its own. */
  adjustments: never[];
}
