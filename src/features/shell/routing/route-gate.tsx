import { type ComponentType, createContext, type ReactNode, use } from 'react';
import { PermissionGate, type PermissionGateProps } from '#features/shared/permission-gate.tsx';
import { Page } from '#ui/index.ts';
import { useRoute, useSafeBackHandler } from '../navigation.tsx';
import { rightOfPath } from './route-rights.ts';
import { isTabRoute } from './route-table.ts';
import { titleOf } from './route-titles.ts';

export type GateProps = Pick<PermissionGateProps, 'right' | 'children'>;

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
