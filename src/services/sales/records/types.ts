import type { Row } from '#db/schema/index.ts';
import type { DateInput } from '#lib/dates.ts';
import type { PaymentStatus } from '#lib/trade/money/payment-status.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { OrderQueueScope } from '../order-queue-scope.ts';
import type { SaleOrigin } from '../sale-origin.ts';
import type { StoreFundsState } from './money-status.ts';
import type { SaleChannel } from './sale-metadata.ts';

export interface SalesRecordQuery extends OrderQueueScope {
  storeId: string;
  /** Both ends are inclusive. */
  startDate?: DateInput | null;
  endDate?: DateInput | null;
  /** Only orders: no sale that was handed over at the till. */
  fulfilmentQueueOnly?: boolean;
  /** Leaves out what is delivered and paid for. */
  excludeSettledClean?: boolean;
  excludeCancelled?: boolean;
  limit?: number;
}

export interface SalesRecord {
  id: string;
  storeId: string;
  cashierId: string | null;
  cashierName: string | null;
  customerId: string | null;
  customerName: string | null;
  customerPhone: string | null;
  /** Where an order goes, as far as anybody has said. */
  deliveryAddress: string | null;
  institutionName: string | null;
  subtotalCents: number;
  taxCents: number;
  totalCents: number;
  amountReceivedCents: number | null;
  changeDueCents: number | null;
  paymentMethod: string;
  paymentStatus: PaymentStatus;
  /** Tells a part payment from none, where the sale has a `sales` row. */
  buyerPaymentStatus: string | null;
  paymentRef: string | null;
  /** False while a balance is due. */
  buyerPaid: boolean;
  storeFundsState: StoreFundsState;
  storeFundsReceived: boolean;
  moneyStatusLabel: string;
  escrowStatus: string;
  payoutStatus: string;
  escrowHoldReason: string | null;
  escrowDisputeReason: string | null;
  buyerConfirmationRequired: boolean;
  buyerConfirmedAt: string | null;
  buyerConfirmedBy: string | null;
  deliveryConfirmationStatus: string;
  deliveryConfirmationExpiresAt: string | null;
  fulfillmentStatus: string | null;
  fulfillmentBatchId: string | null;
  fulfillmentBatchCode: string | null;
  expectedDeliveryAt: string | null;
  deliveredAt: string | null;
  shortSupplyGoodsCents?: number;
  shortSupplyTaxCents?: number;
  shortSupplyShippingCents?: number;
  saleChannel: SaleChannel;
  saleChannelLabel: string;
  visitId: string | null;
  origin: SaleOrigin;
  /** The sum of the lines' quantities. */
  itemCount: number;
  lineItemCount: number;
  notes: string | null;
  metadata: JsonRecord | null;
  createdAt: string;
  updatedAt: string;
  synced: boolean;
}

/** A line of `sale_items`, or of `transaction_items`. */
export type SaleItemRow = Omit<Row<'sale_items'>, 'sale_id'>;

export interface SaleItemRecord {
  id: string;
  transactionId: string;
  productId: string | null;
  productName: string | null;
  quantity: number;
  selectedQuantity: number;
  conversionFactor: number;
  baseQuantity: number;
  selectedUomId: string | null;
  selectedUomName: string | null;
  selectedUomAbbreviation: string | null;
  isFractional: boolean;
  minSellQuantity: number | null;
  unitPriceCents: number;
  subtotalCents: number;
  taxCents: number;
  metadata: JsonRecord;
  /** Null until the order is packed. */
  fulfilledSelectedQuantity: number | null;
  unavailableSelectedQuantity: number;
  shortReason: string | null;
  createdAt: string;
}

export interface SalesDetail extends SalesRecord {
  items: SaleItemRecord[];
  itemRows: SaleItemRow[];
}

export interface SalesSummary {
  totalRevenueCents: number;
  /** Revenue, and what is ordered but not yet paid. */
  totalOrderValueCents: number;
  totalTaxCents: number;
  transactionCount: number;
  itemsSold: number;
  averageTransactionCents: number;
}

export interface PaymentBreakdownEntry {
  method: string;
  transactionCount: number;
  totalCents: number;
}

export interface AggregatedItemSold {
  productName: string | null;
  quantity: number;
  totalRevenueCents: number;
}
