import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import type { DemoOutletKey, DemoPersonKey } from './business.ts';
import { demoGood, packOf } from './goods.ts';

export type SoldLine = [sku: string, quantity: number, unit?: string];

export interface PastSale {
  key: string;
  /** Without it, an hour ago. */
  daysAgo?: number;
  hour?: number;
  customer: string;
  method: PaymentMethodId;
  lines: SoldLine[];
  /** Where the goods left; an order that is only placed has taken none yet. */
  from: 'floor' | 'van' | null;
  stage?: string;
  /** The public price of each line stood this much above what the manager agreed to. */
  agreedOffCents?: number;
  couponCents?: number;
  /** Adum by default. */
  outlet?: DemoOutletKey;
  /** Akosua by default, and Yaw at a visit. */
  cashier?: DemoPersonKey;
  visit?: string;
  /** The wallet's money waits for a payout. */
  isHeld?: boolean;
  /** When the cheque may be banked, or the order is promised. Counted from today. */
  dueInDays?: number;
  deliveredAt?: string;
  chequeNumber?: string;
}

export const PAST_SALES: PastSale[] = [
  {
    key: 'adwoa',
    daysAgo: 20,
    customer: 'adwoa',
    method: 'on_account',
    lines: [['NP-119', 1, 'Carton']],
    from: 'floor',
  },
  { key: 'paid-out', daysAgo: 14, customer: 'walkin', method: 'mobile_money', lines: [['NP-103', 1]], from: 'floor' },
  { key: 'kofi-cash', daysAgo: 12, customer: 'kofi', method: 'cash', lines: [['NP-126', 1]], from: 'floor' },
  {
    key: 'rice',
    daysAgo: 6,
    customer: 'walkin',
    method: 'cash',
    lines: [
      ['NP-102', 2],
      ['NP-113', 1],
    ],
    from: 'floor',
  },
  {
    key: 'efua',
    daysAgo: 5,
    customer: 'efua',
    method: 'on_account',
    lines: [
      ['NP-105', 1, 'Sack'],
      ['NP-117', 1, 'Carton'],
    ],
    from: 'floor',
  },
  {
    key: 'escrow',
    daysAgo: 4,
    customer: 'kofi',
    method: 'mobile_money',
    lines: [['NP-124', 1, 'Carton']],
    from: 'floor',
    isHeld: true,
  },
  {
    key: 'canteen',
    daysAgo: 3,
    customer: 'canteen',
    method: 'cheque',
    lines: [['NP-102', 3, 'Bale']],
    from: 'floor',
    agreedOffCents: 2000,
    chequeNumber: '004512',
    dueInDays: 1,
  },
  {
    key: 'bantama',
    daysAgo: 2,
    customer: 'bantama',
    method: 'cod',
    lines: [['NP-146', 2, 'Crate']],
    from: 'floor',
    stage: 'packed',
    dueInDays: 1,
  },
  {
    key: 'suame',
    daysAgo: 1,
    hour: 9.25,
    customer: 'suame',
    method: 'cash',
    lines: [['NP-137', 1, 'Carton']],
    from: 'van',
    visit: 'suame',
  },
  {
    key: 'drinks',
    daysAgo: 1,
    hour: 15,
    customer: 'walkin',
    method: 'cash',
    lines: [
      ['NP-144', 1, 'Bag'],
      ['NP-147', 2],
    ],
    from: 'floor',
  },
  {
    key: 'boadi',
    customer: 'boadi',
    method: 'on_account',
    lines: [['NP-147', 2, 'Carton']],
    from: null,
    stage: 'placed',
  },
];

/** Of the sale "rice". */
export const RETURNED_LINE: SoldLine = ['NP-102', 1];

export const MARKETPLACE_LINES: SoldLine[] = [
  ['NP-148', 1],
  ['NP-146', 2],
];

export const baseQuantity = ([sku, quantity, unit]: SoldLine): number => quantity * packOf(demoGood(sku), unit)[1];
