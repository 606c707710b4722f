/*
 * Maps the order report routes to their views and settles whose sales a view may show. The routes
 * differ in the report type they pass; `OrderReportScreen` turns store, user and permissions into
 * a `scope` and hands the link's parameters on as the view's starting point. Nothing is rendered
 * until store, user and role are known.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { EscrowViewGate } from '#features/marketplace/payouts/escrow-view-gate.tsx';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { DeliveryView } from './delivery-view.tsx';
import { EscrowPayoutView } from './escrow-payout-view.tsx';
import { LineItemsView } from './line-items-view.tsx';
import { PaymentView } from './payment-view.tsx';
import { ReturnsView } from './returns-view.tsx';
import { SalesView } from './sales-view.tsx';

/** Each reads through `useOrderReport` and stands in an `OrderReportPage`. */
const VIEWS = {
  history: ReturnsView,
  payment: PaymentView,
  delivery: DeliveryView,
  line_items: LineItemsView,
  escrow_payout: EscrowPayoutView,
};

interface OrderReportScreenProps {
  reportType: keyof typeof VIEWS;
  enableSalesPerspectives?: boolean;
}

function OrderReportScreen({ reportType, enableSalesPerspectives }: OrderReportScreenProps) {
  // A link that is followed again, at another `openedAt`, opens the view anew.
  const { saleId, period, list, search, openedAt } = useRouteParams();
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const userId = useAuthStore((auth) => auth.user?.id);
  const { can, role } = usePermission();
  // Without the role nobody knows whose sales may be shown.
  if (!storeId || !userId || !role) return null;
  // The sales view replaces the returns view for 'history' alone; with other report types the flag
  // has no effect.
  const View = reportType === 'history' && enableSalesPerspectives ? SalesView : VIEWS[reportType];
  // `cashierId` is null for a user who may read all sales and the user's own id otherwise. `repId`
  // is set for sales rep jobs, whatever that permission says.
  const scope = {
    storeId,
    cashierId: can('sales', 'read_all') ? null : userId,
    repId: isSalesRepJob(role) ? userId : null,
  };
  // A changed key mounts the view afresh, so state that is taken from props at the start, such as
  // the chosen list, does not linger after a switch of store, user or link.
  return (
    <View
      key={`${storeId}:${userId}:${saleId}:${period}:${list}:${search}:${openedAt}`}
      scope={scope}
      focusSaleId={saleId}
      period={period}
      list={list}
      search={search}
    />
  );
}

export const SalesRoute = () => <OrderReportScreen reportType="history" enableSalesPerspectives />;

export const OrderHistoryRoute = () => <OrderReportScreen reportType="history" />;

export const OutstandingRoute = () => <OrderReportScreen reportType="payment" />;

export const DeliveryScheduleRoute = () => <OrderReportScreen reportType="delivery" />;

export const LineItemsRoute = () => <OrderReportScreen reportType="line_items" />;

export const EscrowHoldsRoute = () => (
  <EscrowViewGate>
    <OrderReportScreen reportType="escrow_payout" />
  </EscrowViewGate>
);
