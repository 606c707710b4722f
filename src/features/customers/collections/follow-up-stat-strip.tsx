import { SalesHistoryStatStrip, type StatStripItem } from '#ui/index.ts';

/** The figures above the follow-up list: the money takes most room, and no failures step back. */
export function PaymentFollowUpStatStrip({ items, compact }: { items: readonly StatStripItem[]; compact?: boolean }) {
  const cells = items.map((item) => ({
    ...item,
    flex: item.flex ?? (item.key === 'value' ? 2.25 : 1),
    muted: item.key === 'failed' && item.value === '0',
  }));
  return <SalesHistoryStatStrip items={cells} compact={compact} />;
}
