import { type ComponentType, createContext, type ReactNode, use } from 'react';
import { PermissionGate, type PermissionGateProps } from '#features/shared/permission-gate.tsx';
import { Page } from '#ui/index.ts';
import { useRoute, useSafeBackHandler } from '../navigation.tsx';
import { rightOfPath } from './route-rights.ts';
import { isTabRoute } from './route-table.ts';

export type GateProps = Pick<PermissionGateProps, 'right' | 'storeId' | 'children'>;

/** Titles that can't be derived from the path. */
const TITLES: Record<string, string> = {
  '/agent-map': 'Rep map',
  '/bayloft': 'Stocks',
  '/bayloft/count': 'Stock Count Audit',
  '/bayloft/opening': 'Opening Stock',
  '/bayloft/receive': 'Receive Stock',
  '/bayloft/transfer': 'Stock Transfer',
  '/categories': 'Shelf Labels',
  '/categories/manage': 'Shelf Labels',
  '/field-own-reports': 'My reports',
  '/inventory-isolation': 'Isolation Depot',
  '/merchant': 'Control Centre',
  '/merchant/field-stock': 'Van Inventory',
  '/merchant/institutions': 'Buyer institutions',
  '/merchant/roles': 'Role packs',
  '/orders-simple': "Today's Orders",
  '/product/create': 'New product',
  '/product/first': 'Create Product',
  '/single-fulfillment': 'One order at a time',
  '/stop-hub': 'Visit',
  '/store': 'Register',
  '/store/branding': 'Store Branding',
  '/store/cover-customers': 'Assignment',
  '/store/field-plan': 'Field Activities',
  '/store/field-stock': 'Van Inventory',
  '/store/recommended-deletes': 'Recommended for delete',
  '/store/rep-customers': 'Rep Customers',
  '/users': 'Team',
  '/walk-up-sale': 'Walk-up sale',
  '/warehouse/catalogue': 'Product Catalogue',
  '/warehouse/inventory': 'Warehouse stock',
  '/warehouse/stock-receive': 'Receive Stock',
  '/warehouse/stock-receive/create': 'Receive Stock',
  '/warehouse/transfers/new': 'New transfer',
};

function titleOf(pattern: string): string {
  const name = pattern.split('/').findLast((segment) => !segment.startsWith(':')) ?? '';
  return TITLES[pattern] ?? name.charAt(0).toUpperCase() + name.slice(1).replaceAll('-', ' ');
}

export function OutletGate(props: GateProps) {
  const route = useRoute();
  const goBack = useSafeBackHandler();
  const frame = (state: ReactNode) => (
    <Page title={titleOf(route.path)} onBack={isTabRoute(route) ? undefined : goBack}>
      {state}
    </Page>
  );
  return <PermissionGate {...props} frame={frame} />;
}

/** A layout whose screens work for another outlet than the current one provides its own gate. */
export const GateContext = createContext<ComponentType<GateProps>>(OutletGate);

/** Stands around every screen behind the sign-in; one that is listed in `route-rights.ts` needs no gate of its own. */
export function RouteGate({ children }: { children?: ReactNode }) {
  const Gate = use(GateContext);
  const right = rightOfPath(useRoute().pathname);
  return right ? <Gate right={right}>{children}</Gate> : children;
}
