import { usePermission } from '#features/auth/use-permission.ts';
import { periodParams } from '#features/reports/frame/linked-period.ts';
import { router } from '#features/shell/navigation.tsx';
import { mayOpen, titleOf } from '#features/shell/routing/pages.ts';
import { addCalendarDay, businessDateInTimezone } from '#lib/calendar/index.ts';
import { parseTimeMs } from '#lib/time.ts';
import type { Path } from '#platform/href.ts';
import type { StaffMessage } from '#services/messaging/message-service.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Button } from '#ui/index.ts';

/** Of the messages that the cloud writes by itself: the page on which people see what they are asked to look into. */
const PAGES: Partial<Record<string, Path>> = {
  agreed_prices: '/returns-discounts',
  delivered_in_vain: '/sales',
  earlier_cash: '/day-close',
  earlier_day: '/sales',
  given_credit: '/customers',
  joined_accounts: '/customers',
  late_sales: '/sales',
  lost_money: '/day-close',
  moved_twice: '/bayloft/movements',
  named_sales: '/sales',
  other_phone: '/customers',
  packed_short: '/bayloft/count',
  received_twice: '/bayloft/movements',
  short_prices: '/sales',
  taken_for_orders: '/bayloft/count',
  unpaid_goods: '/sales',
  van_oversold: '/bayloft/count',
  van_stock: '/field-stock',
  van_uncounted: '/field-stock',
};

export function WhereToLook({ message, onLeave }: { message: StaffMessage; onLeave(): void }) {
  const { can } = usePermission();
  const timezone = useAuthStore((state) => state.selectedStore?.timezone);
  const path = PAGES[message.type ?? ''];
  if (!path || !mayOpen(path, can)) return null;
  // At noon people read of the day before, and of the prices since.
  const today = businessDateInTimezone(parseTimeMs(message.created_at) ?? 0, timezone);
  const from = addCalendarDay(today, -1);
  const isOfDays = message.type === 'earlier_cash' || message.type === 'agreed_prices';
  const period = { preset: 'today', from, to: path === '/day-close' ? from : today } as const;
  const look = () => {
    onLeave();
    router.push(isOfDays ? { pathname: path, params: periodParams(period) } : path);
  };
  return <Button variant="secondary" size="lg" icon="arrow-forward" title={titleOf(path)} onPress={look} />;
}
