/*
 * Decides which corrections an order can be given and holds together the dialogs that carry them
 * out. `actionsOf` builds the menu for one order; its edit entry sets the state kept here, while
 * returns, cancellations and point-of-sale corrections run in hooks of their own. The caller has
 * to render `dialogs` as well as the menu, or a pressed action has nowhere to show itself.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useSaleCorrections } from '#features/sales/corrections/use-sale-corrections.tsx';
import { useEvatOn } from '#features/sales/fiscal/use-evat-on.ts';
import { isEditablePosOrder } from '#services/sales/booking-edit/booking-rules.ts';
import { canShowCancelOrder } from '#services/sales/cancellation/cancel-order.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import type { MenuAction } from '#ui/index.ts';
import { RepBookingEditModal } from '../booking-edit/rep-booking-edit-modal.tsx';
import { useCancelOrder } from '../cancel/use-cancel-order.tsx';
import { useReturn } from '../returns/use-return.tsx';
import type { OrderViewer } from '../use-order-viewer.ts';
import { displayStage } from './order-words.ts';

/** The ways back from an order: edit, return, cancel, credit note and void, with their dialogs. */
export function useOrderCorrections({ storeId, userId, role }: OrderViewer, currency: string) {
  const { can } = usePermission();
  const [edited, setEdited] = useState<SalesRecord | null>(null);
  const returning = useReturn(currency);
  const cancelling = useCancelOrder(currency);
  const sale = useSaleCorrections({ currency, evatOn: useEvatOn(storeId) });

  function actionsOf(order: SalesRecord): MenuAction[] {
    const stage = displayStage(order);
    // An order without a stage gets an empty menu, and the point-of-sale corrections at the end of
    // the list are skipped too.
    if (!stage) return [];
    // An entry that does not apply leaves `false` in its slot, so the rest keep their order, and
    // the filter at the end drops those slots.
    const actions: (MenuAction | false)[] = [
      isEditablePosOrder(order, userId, role, can('orders', 'update')) && {
        key: 'edit',
        label: 'Edit order',
        icon: 'create-outline',
        onPress: () => setEdited(order),
      },
      stage === 'delivered' && {
        key: 'return',
        label: 'Return items',
        icon: 'arrow-undo-outline',
        onPress: () => returning.start(order),
      },
      canShowCancelOrder({ canCancel: can('orders', 'cancel'), record: order, jobRole: role }) && {
        key: 'cancel',
        label: 'Cancel order',
        icon: 'close-circle-outline',
        destructive: true,
        onPress: () => cancelling.start(order),
      },
      ...(order.saleChannel === 'pos' ? sale.actionsOf(order) : []),
    ];
    return actions.filter((action) => action !== false);
  }

  const dialogs = (
    <>
      {returning.dialog}
      {cancelling.dialog}
      {sale.dialog}
      {edited && (
        <RepBookingEditModal order={edited} storeId={storeId} currencyCode={currency} onClose={() => setEdited(null)} />
      )}
    </>
  );
  // `returning` goes out whole beside the menu, so a caller can also start a return directly.
  return { actionsOf, returning, dialogs };
}
