const LABELS = {
  new: 'New',
  approved: 'Approved',
  processing: 'Processing',
  packing: 'Packing',
  packed: 'Packed',
  ready_for_delivery: 'Ready for delivery',
  out_for_delivery: 'Out for delivery',
  delivered: 'Delivered',
  closed: 'Closed',
  cancelled: 'Cancelled',
  others: 'Other',
};

export type OrderReportStatusKey = keyof typeof LABELS;

export const isOrderReportStatusKey = (key: string): key is OrderReportStatusKey => Object.hasOwn(LABELS, key);

export const orderReportStatusLabel = (key: OrderReportStatusKey): string => LABELS[key];

export const ORDER_REPORT_STATUS_OPTIONS = Object.keys(LABELS)
  .filter(isOrderReportStatusKey)
  .map((key) => ({ key, label: LABELS[key] }));

export const STATUS_OF_STAGE = new Map<string, OrderReportStatusKey>([
  ['delivered', 'delivered'],
  ['shipped', 'out_for_delivery'],
  ['packed', 'packed'],
  ['ready', 'ready_for_delivery'],
  ['ready_for_delivery', 'ready_for_delivery'],
  ['packing', 'packing'],
  ['processing', 'processing'],
  ['assigned', 'processing'],
  ['placed', 'new'],
  ['pending', 'new'],
]);
