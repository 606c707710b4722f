// Made-up tickets, to see the counter before the first order.
import { sumBy } from '#lib/values.ts';
import type { CounterTicket } from './counter-ticket.ts';

type Line = [name: string, qty: number, uom: string, unitPriceCents: number];
/**
 * The trail maps a label to the time shown beside it. The last entry overrides whatever the
 * builder sets by default.
 */
type Preview = [
  customerName: string,
  placedLabel: string,
  lines: Line[],
  trail: Record<string, string>,
  more?: Partial<CounterTicket>,
];

/**
 * Nothing here is derived: stage, money status and trail are written separately and have to agree
 * by hand. An "Items ready" in the trail, for instance, does not make an order packed.
 */
const PREVIEWS: Preview[] = [
  [
    'Ama Serwaa',
    'Just now',
    [
      ['Evaporated milk', 6, 'Tin', 950],
      ['Tomato paste', 10, 'Sachet', 350],
    ],
    { 'Order placed': '10:42' },
  ],
  [
    'Kofi Badu',
    '18 min ago',
    [['Rice 5 kg', 1, 'Bag', 9500]],
    { 'Order placed': '10:24', 'Items ready': '10:31' },
    { channelLabel: 'Phone order', fulfillmentStatus: 'packed', dueLabel: 'Pickup today' },
  ],
  [
    'Esi Quaye',
    '1 hr ago',
    [
      ['Palm oil 1 L', 2, 'Bottle', 3300],
      ['Laundry soap', 4, 'Bar', 800],
    ],
    { 'Order placed': '09:40', 'Payment taken': '09:41' },
    {
      channelLabel: 'Marketplace',
      handover: 'delivery',
      deliveryFeeCents: 2500,
      moneyStatus: 'escrow',
      dueLabel: 'Deliver today',
    },
  ],
  [
    'Yaw Provisions',
    'Yesterday',
    [
      ['Malt drink', 3, 'Carton', 16800],
      ['Biscuits', 12, 'Pack', 600],
      ['Shito', 2, 'Jar', 2800],
    ],
    { 'Order placed': 'Yesterday 16:05', 'Items ready': '08:20', 'Out for delivery': '09:15' },
    {
      channelLabel: 'Deliver later',
      handover: 'delivery',
      deliveryFeeCents: 3000,
      payWhen: 'on_delivery',
      fulfillmentStatus: 'shipped',
      dueLabel: 'Due today',
    },
  ],
  [
    'Adjoa Mensah',
    '25 min ago',
    [['Sugar 1 kg', 2, 'Bag', 1800]],
    { 'Order placed': '10:17', 'Put on hold': '10:19' },
    { onHold: true },
  ],
  [
    'Nii Armah',
    '9 min ago',
    [['Sardines', 5, 'Tin', 1200]],
    { 'Order placed': '10:33', 'Items ready': '10:36', 'Payment taken': '10:38' },
    { fulfillmentStatus: 'packed', moneyStatus: 'paid', tenderMethod: 'momo' },
  ],
  [
    'Walk-in customer',
    'Earlier today',
    [['Sugar bread', 2, 'Loaf', 1500]],
    { 'Order placed': '08:02', 'Items ready': '08:03', 'Payment taken': '08:04', 'Handed to customer': '08:04' },
    { fulfillmentStatus: 'delivered', moneyStatus: 'paid', tenderMethod: 'cash' },
  ],
];

export const buildCounterMockTickets = (): CounterTicket[] =>
  PREVIEWS.map(([customerName, placedLabel, lines, trail, more], index) => {
    // Numbered by position, so moving a preview changes its id and its reference.
    const id = `mock-ticket-${index + 1}`;
    // Goods only, without the delivery fee. The first preview comes to 6 × 950 + 10 × 350 = 9200.
    const totalCents = sumBy(lines, ([, qty, , cents]) => qty * cents);
    // Defaults describe an unpaid order just placed at the counter, and the preview's own values
    // are spread last so that they win. Any money status given there counts the full total as
    // paid, which suits "paid" and "escrow"; a part-paid preview would have to bring its own
    // amount. Ids of items and trail entries are built from their names and labels, so these must
    // differ within one ticket.
    return {
      id,
      ref: `DEMO${index + 1}`,
      number: `#DEMO${index + 1}`,
      customerName,
      customerDetail: null,
      channelLabel: 'Counter',
      handover: 'counter',
      payWhen: 'now',
      placedLabel,
      dueLabel: null,
      items: lines.map(([name, qty, uom, unitPriceCents]) => ({ id: `${id}-${name}`, name, qty, uom, unitPriceCents })),
      totalCents,
      deliveryFeeCents: 0,
      fulfillmentStatus: 'placed',
      moneyStatus: 'unpaid',
      amountPaidCents: more?.moneyStatus ? totalCents : 0,
      tenderMethod: null,
      onHold: false,
      shortNote: null,
      trail: Object.entries(trail).map(([label, at]) => ({ id: `${id}-${label}`, label, detail: null, at })),
      ...more,
    };
  });
