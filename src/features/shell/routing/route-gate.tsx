import { type ComponentType, createContext, type ReactNode, use } from 'react';
import { PermissionGate, type PermissionGateProps } from '#features/shared/permission-gate.tsx';
import { Page, PageTitleContext } from '#ui/index.ts';
import { useRoute, useSafeBackHandler } from '../navigation.tsx';
import { rightOfPath, titleOf } from './pages.ts';
import { isTabRoute } from './route-table.ts';

export type GateProps = Pick<PermissionGateProps, 'right' | 'storeId' | 'children'>;

export function OutletGate(props: GateProps) {
  const route = useRoute();
  const goBack = useSafeBackHandler();
  const frame = (state: ReactNode) => <Page onBack={isTabRoute(route) ? undefined : goBack}>{state}</Page>;
  return <PermissionGate {...props} frame={frame} />;
}

/** A layout whose screens work for another outlet than the current one provides its own gate. */
export const GateContext = createContext<ComponentType<GateProps>>(OutletGate);

/** Stands around every screen behind the sign-in. One whose right stands in `pages.ts` needs no gate of its own, and none needs its title. */
export function RouteGate({ children }: { children?: ReactNode }) {
  const Gate = use(GateContext);
  const { pathname } = useRoute();
  const right = rightOfPath(pathname);
  return (
    <PageTitleContext value={titleOf(pathname)}>
      {right ? <Gate right={right}>{children}</Gate> : children}
    </PageTitleContext>
  );
}
