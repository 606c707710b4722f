/*
 * Builds the overflow menu of the order desk from what the caller, the fulfilment mode and the
 * user's permissions allow. The fixed pages are filtered by the current mode, then export, payment
 * issues and the mode switch follow in that order. Picking a mode calls setMode, and the pages are
 * filtered again once the mode has changed.
 */
import { memo } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { router } from '#platform/navigation.ts';
import { FULFILMENT_MODE_OPTIONS, filterOrdersNavChildren } from '#services/sales/fulfillment/delivery/mode.ts';
import { AnchoredMenu, IconButton, type MenuItem } from '#ui/index.ts';
import { useFulfilmentMode } from '../use-fulfillment-mode.ts';

const PAGES = [
  { key: 'orders-serve', label: 'Serve', icon: 'receipt-outline', href: '/serve' },
  { key: 'orders-warehouse-list', label: 'Warehouse', icon: 'cube-outline', href: '/warehouse-list-report' },
  { key: 'orders-packing-list', label: 'Packing lists', icon: 'checkbox-outline', href: '/packing-list-report' },
  {
    key: 'orders-delivery-schedule',
    label: 'Delivery schedule',
    icon: 'calendar-outline',
    href: '/delivery-schedule-report',
  },
  { key: 'orders-counter', label: 'Counter mode', icon: 'storefront-outline', href: '/counter-mode' },
  { key: 'orders-history', label: 'Order history', icon: 'time-outline', href: '/order-history-report' },
] as const;

interface DeskMenuProps {
  /** Where no button of its own has room. */
  onNewOrder?: () => void;
  /**
   * The memo below compares props by identity, so a new function on each render of the parent
   * would undo it.
   */
  onExport(): void;
}

/** The pages of the outlet's mode, the export, and for those who fulfil orders the switch between Solo and Team. */
export const DeskMenu = memo(({ onNewOrder, onExport }: DeskMenuProps) => {
  const { mode, setMode } = useFulfilmentMode();
  const { can } = usePermission();
  const maySwitch = can('orders', 'fulfill');
  // A new array on each render, so the pushes below touch no shared list. Each page's href is
  // taken out and becomes its onPress, and without onNewOrder an empty array is spread, which
  // leaves no gap.
  const items: MenuItem[] = [
    ...(onNewOrder ? [{ key: 'new', label: 'New order', icon: 'add', onPress: onNewOrder } as const] : []),
    ...filterOrdersNavChildren(PAGES, mode).map(({ href, ...page }) => ({ ...page, onPress: () => router.push(href) })),
    { key: 'export', label: 'Export', icon: 'download-outline', onPress: onExport },
  ];
  // Hangs on its own permission, apart from the mode switch, so a user may see either one without
  // the other.
  if (can('payments', 'refund'))
    items.push({
      key: 'issues',
      label: 'Payment issues',
      icon: 'alert-circle-outline',
      onPress: () => router.push('/payment-issues'),
    });
  if (maySwitch) {
    items.push({ key: 'mode', type: 'separator' });
    // The mode's value serves as the item's key, so it has to differ from the other keys in this
    // menu. The icon alone marks the current mode, like a radio button.
    for (const { value, accessibilityLabel: label } of FULFILMENT_MODE_OPTIONS)
      items.push({
        key: value,
        label,
        icon: value === mode ? 'radio-button-on' : 'radio-button-off',
        onPress: () => setMode(value),
      });
  }
  return (
    <AnchoredMenu items={items}>
      <IconButton icon="ellipsis-horizontal" label="More actions" />
    </AnchoredMenu>
  );
});
