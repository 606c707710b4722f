import { type ComponentType, createContext, type ReactNode, use } from 'react';
import { PermissionGate, type PermissionGateProps } from '#features/shared/permission-gate.tsx';
import { Page } from '#ui/index.ts';
import { useRoute, useSafeBackHandler } from '../navigation.tsx';
import { rightOfPath } from './route-rights.ts';
import { isTabRoute } from './route-table.ts';

export type GateProps = Pick<PermissionGateProps, 'right' | 'children'>;

/** Titles that can't be derived from the path. */
const TITLES: Record<string, string> = {
  '/agent-map': 'Rep map',
  '/bayloft': 'Stocks',
  '/categories': 'Shelf Labels',
  '/inventory-isolation': 'Isolation Depot',
  '/merchant': 'Control Centre',
  '/merchant/field-stock': 'Van Inventory',
  '/merchant/institutions': 'Buyer institutions',
  '/merchant/roles': 'Role packs',
  '/store': 'Register',
  '/store/branding': 'Store Branding',
  '/store/cover-customers': 'Assignment',
  '/store/recommended-deletes': 'Recommended for delete',
  '/store/field-plan': 'Field Activities',
  '/store/field-stock': 'Van Inventory',
  '/store/rep-customers': 'Rep Customers',
  '/users': 'Team',
};

function titleOf(pattern: string): string {
  const name = pattern.split('/').findLast((segment) => !segment.startsWith(':')) ?? '';
  return TITLES[pattern] ?? name.charAt(0).toUpperCase() + name.slice(1).replaceAll('-', ' ');
}

function CurrentOutletGate(props: GateProps) {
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
export const GateContext = createContext<ComponentType<GateProps>>(CurrentOutletGate);

/** Stands around every screen behind the sign-in; one that is listed in `route-rights.ts` needs no gate of its own. */
export function RouteGate({ children }: { children?: ReactNode }) {
  const Gate = use(GateContext);
  const right = rightOfPath(useRoute().pathname);
  return right ? <Gate right={right}>{children}</Gate> : children;
}
