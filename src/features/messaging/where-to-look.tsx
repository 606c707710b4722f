/*
 * Offers a button that leads from a message to the page where its subject can be looked into. The
 * message type picks the candidates from a table, and the first one the user may open gives the
 * button its title and target. For some types the route also gets a period, counted from the day
 * the message was written in the store's timezone. Without a page to open, nothing is rendered.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { periodParams } from '#features/reports/frame/linked-period.ts';
import { router } from '#features/shell/navigation.tsx';
import { mayOpen, titleOf } from '#features/shell/routing/pages.ts';
import { salesParams } from '#features/shell/sale-number.tsx';
import { addCalendarDay, businessDateInTimezone } from '#lib/calendar/index.ts';
import { parseTimeMs } from '#lib/time.ts';
import type { Path } from '#platform/href.ts';
import type { StaffMessage } from '#services/messaging/message-service.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Button } from '#ui/index.ts';

/** Of the messages that the cloud writes by itself: the page on which people see what they are asked to look into. */
const PAGES: Partial<Record<string, Path | Path[]>> = {
  agreed_prices: '/returns-discounts',
  aside_uncounted: '/inventory-isolation',
  cheap_packs: '/products',
  cheap_terms: '/partners',
  deleted_sales: '/day-close',
  delivered_in_vain: '/sales',
  earlier_cash: '/day-close',
  earlier_day: '/sales',
  explained_losses: '/bayloft/count',
  given_credit: '/customers',
  joined_accounts: '/customers',
  late_sales: '/sales',
  lost_money: '/day-close',
  lowered_goals: '/store/field-plan',
  missing_goals: '/store/field-plan',
  moved_twice: '/bayloft/movements',
  named_sales: '/sales',
  new_leaders: '/users',
  new_places: '/merchant/devices',
  other_device: '/merchant/devices',
  other_name: '/users',
  other_phone: '/customers',
  owed_too_much: '/customers',
  packed_short: '/bayloft/count',
  payout_account: '/escrow-payout-report',
  received_twice: '/bayloft/movements',
  short_prices: '/sales',
  supplier_phone: '/bayloft/suppliers',
  taken_for_orders: '/bayloft/count',
  taken_orders: '/orders',
  taken_twice: '/bayloft/count',
  unpaid_goods: '/sales',
  van_oversold: '/bayloft/count',
  // A Sales Rep sees only their own.
  van_stock: ['/store/field-stock', '/field-stock'],
  van_uncounted: '/store/field-stock',
  visits_at_once: '/store/field-ledger',
  withdrawn_goods: '/bayloft/movements',
  written_off: '/sales',
};

export function WhereToLook({ message, fullWidth }: { message: StaffMessage; fullWidth: boolean }) {
  const { can } = usePermission();
  const timezone = useAuthStore((state) => state.selectedStore?.timezone);
  // An unknown or missing type gives an empty list, and flat() brings a single path and a list of
  // paths to the same shape. The order in the table matters: for 'van_stock', '/field-stock' is
  // tried only when '/store/field-stock' may not be opened.
  const path = [PAGES[message.type ?? ''] ?? []].flat().find((page) => mayOpen(page, can));
  if (!path) return null;
  // At noon people read of the day before, and of the prices since.
  const today = businessDateInTimezone(parseTimeMs(message.created_at) ?? 0, timezone);
  const from = addCalendarDay(today, -1);
  // The period depends on the type and not on the page: 'deleted_sales' leads to '/day-close' too,
  // but without one.
  const isOfDays = message.type === 'earlier_cash' || message.type === 'agreed_prices';
  // For a message of 10 May, 'agreed_prices' opens 9 to 10 May. 'earlier_cash' leads to
  // '/day-close', where the period ends on the day it starts, so it opens 9 May alone.
  const period = { preset: 'today', from, to: path === '/day-close' ? from : today } as const;
  const params = isOfDays ? periodParams(period) : path === '/sales' ? salesParams() : undefined;
  const look = () => router.push({ pathname: path, params });
  return <Button fullWidth={fullWidth} variant="secondary" icon="arrow-forward" title={titleOf(path)} onPress={look} />;
}
