/*
 * Builds a fixed set of sample orders in the shape the inbox uses for real ones. Short tuples are
 * expanded once, when the module loads, into full details; the list and the lookup by id share
 * those objects, and the id prefix tells samples from store orders.
 */
import { sumBy } from '#lib/values.ts';
import type { SaleItemRecord, SalesRecord } from '#services/sales/records/types.ts';

export type InboxOrder = Pick<
  SalesRecord,
  | 'id'
  | 'paymentRef'
  | 'saleChannelLabel'
  | 'paymentMethod'
  | 'buyerPaid'
  | 'moneyStatusLabel'
  | 'fulfillmentStatus'
  | 'createdAt'
  | 'customerName'
  | 'customerPhone'
  | 'totalCents'
>;

export type InboxDetail = InboxOrder & {
  items: Pick<SaleItemRecord, 'id' | 'productName' | 'quantity' | 'subtotalCents'>[];
};

type Line = [name: string, quantity: number, cedis: number];
/**
 * Position gives each entry its meaning, and the order lines must come last, since they are
 * gathered as the rest.
 */
type Sample = [
  channel: string,
  tender: string,
  stage: string,
  hour: number,
  name: string,
  phone: string | null,
  ...Line[],
];

const SAMPLES: Sample[] = [
  ['Marketplace', 'cod', 'placed', 8, 'Ama Serwaa', '024 555 0101', ['Rice 5 kg', 1, 95], ['Cooking oil 1 L', 2, 42]],
  [
    'Marketplace',
    'mobile_money',
    'packing',
    9,
    'Yaw Boateng',
    '020 555 0102',
    ['Sugar 1 kg', 3, 18],
    ['Tea bags', 1, 22],
  ],
  ['POS', 'cash', 'placed', 10, 'Walk-in', null, ['Bread', 1, 15], ['Tinned milk', 4, 9]],
  [
    'Marketplace · B2B',
    'on_account',
    'packed',
    11,
    'Sunrise School',
    '032 555 0104',
    ['Gari 1 kg', 12, 14],
    ['Sardines', 12, 11],
  ],
  ['Marketplace', 'mobile_money', 'shipped', 7, 'Efua Mensah', '054 555 0105', ['Soap', 6, 7], ['Toilet roll', 10, 4]],
];

const DETAILS = SAMPLES.map(
  (
    [saleChannelLabel, paymentMethod, fulfillmentStatus, hour, customerName, customerPhone, ...lines],
    index,
  ): InboxDetail => {
    // The prefix must stay in step with isSampleOrderId, or samples would be looked up in the
    // store.
    const id = `demo-ord-000${index + 1}`;
    const buyerPaid = paymentMethod === 'mobile_money';
    // Prices are in whole cedis, so the first sample gives 1 × 95 × 100 = 9500 and 2 × 42 × 100 =
    // 8400, together 17900 cents.
    const items = lines.map(([productName, quantity, cedis]) => ({
      id: `${id}:${productName}`,
      productName,
      quantity,
      subtotalCents: quantity * cedis * 100,
    }));
    // The hour is set on the day the module loads, in the device's time zone, so the samples look
    // like that day's orders.
    return {
      paymentRef: `ORD-000${index + 1}`,
      id,
      saleChannelLabel,
      paymentMethod,
      buyerPaid,
      fulfillmentStatus,
      customerName,
      customerPhone,
      items,
      moneyStatusLabel: buyerPaid ? 'In escrow' : 'Unpaid',
      createdAt: new Date(new Date().setHours(hour, 0, 0, 0)).toISOString(),
      totalCents: sumBy(items, (item) => item.subtotalCents),
    };
  },
);

export const SAMPLE_SALES_RECORDS: InboxOrder[] = DETAILS;

/**
 * A missing id counts as not a sample.
 */
export const isSampleOrderId = (id?: string | null): boolean => id?.startsWith('demo-ord-') ?? false;

export const getSampleSaleDetail = (id: string): InboxDetail | null => DETAILS.find((each) => each.id === id) ?? null;
