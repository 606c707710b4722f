import type { FulfillmentStage } from '#lib/trade/orders/fulfillment-stage.ts';
import type { SalesRecord } from '../../records/types.ts';
import type { AskedSum } from '../settlement.ts';
import type { ShortPickLine, ShortPickQuote } from '../stock/short-pick.ts';

export interface TicketViewer {
  userId: string | null;
  canFulfil: boolean;
  canTakePayment: boolean;
  deviceWritable: boolean;
  online: boolean;
  jobRole?: string | null;
  /** False while the rights are loading. */
  permissionsReady?: boolean;
}

export type TicketAuthority = { kind: 'marketplace'; orderId: string; prepaid: boolean } | { kind: 'local' };

export type TicketMoney =
  /** `method` is how the order was placed, and `paidBy` what its payments were. */
  | { kind: 'settled'; via: 'prepaid_marketplace' | 'local'; method: string | null; paidBy: readonly string[] }
  | { kind: 'owing'; origin: 'marketplace'; outstandingCents: number; onlineRequired: true; canConfirmPayment: boolean }
  | {
      kind: 'owing';
      origin: 'pos';
      outstandingCents: number;
      options: [{ method: 'cash' }, { method: 'mobile_money'; momoHint: string }];
      onAccount: boolean;
    };

export interface TicketCodDelivery {
  owedCents: number;
  /** Only a cheque that has not cleared covers it. */
  chequePending: boolean;
  canOverride: boolean;
}

export interface TicketLine {
  id: string;
  productId: string | null;
  name: string | null;
  quantity: number;
  selectedQuantity: number;
  baseQuantity: number;
  /** What `selectedQuantity` counts. */
  unitName: string | null;
  unitPriceCents: number;
  lineTotalCents: number;
  fulfilledSelectedQuantity: number | null;
  unavailableSelectedQuantity: number;
}

export type TicketCommand =
  /** `vanId`: they are taken out of that van, and not off the shop's floor. */
  | { type: 'confirm_goods'; lines?: readonly ShortPickLine[]; vanId?: string }
  /**
   * `onTerminal`: a card was approved on the shop's own terminal, which the ticket does not offer by itself. `sums`: what
   * the customer was asked for; without it all that is outstanding is recorded.
   */
  | { type: 'settle'; method: string; onTerminal?: boolean; sums?: AskedSum }
  | { type: 'dispatch' }
  | { type: 'complete'; codOverrideReason?: string };

export interface TicketBlock {
  reason: 'read_only_device' | 'needs_permission' | 'needs_connection' | 'out_of_order' | 'cod_unpaid';
  message: string;
  /** What a colleague has done meanwhile, to be read beside the message. */
  because?: string;
}

export interface TicketAction {
  command: TicketCommand;
  label: string;
  icon: 'cube-outline' | 'cash-outline' | 'bicycle-outline' | 'checkmark-done-outline' | 'hand-left-outline';
  requires: { resource: 'orders'; action: 'fulfill' } | { resource: 'payments'; action: 'process' };
  blocked: TicketBlock | null;
}

type Copied =
  | 'id'
  | 'storeId'
  | 'cashierId'
  | 'visitId'
  | 'saleChannel'
  | 'metadata'
  | 'fulfillmentStatus'
  | 'customerPhone'
  | 'deliveryAddress'
  | 'customerId';

export interface TicketFacts extends Pick<SalesRecord, Copied> {
  code: string;
  placedAt: string;
  customerName: string;
  paymentRef: string | null;
  note: string | null;
  authority: TicketAuthority;
  handover: { kind: 'delivery'; expectedAt: string | null; dateLocked: boolean } | { kind: 'pickup' };
  /** Null where only a later version knows how to go on. */
  stage: FulfillmentStage | null;
  goods: { kind: 'captured'; at: string } | { kind: 'deferred' } | { kind: 'not_required' };
  money: TicketMoney;
  lines: TicketLine[];
  charges: {
    subtotalCents: number;
    taxCents: number;
    shippingCents: number | null;
    totalCents: number;
    remainingDueCents: number;
  };
  codDelivery: TicketCodDelivery | null;
}

export interface FulfilmentTicket extends TicketFacts {
  actions: TicketAction[];
  /** Null when the ticket is complete. */
  next: TicketAction | null;
  cancelEligible: boolean;
}

export type TicketEffect =
  | { kind: 'stage_advanced'; from: FulfillmentStage; to: FulfillmentStage }
  | { kind: 'stage_unchanged'; stage: FulfillmentStage | null }
  | { kind: 'queued_for_sync' }
  | { kind: 'stock_captured' }
  | ({ kind: 'short_picked' } & Omit<ShortPickQuote, 'isMarketplace' | 'isShort'>)
  | { kind: 'payment_recorded' | 'credit_payment_recorded'; cents: number };

export type TicketOutcome = { ticket: FulfilmentTicket | null; effects: TicketEffect[] } & (
  | { status: 'applied' | 'noop' }
  | { status: 'rejected'; reason: TicketBlock }
);
