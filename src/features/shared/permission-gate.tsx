import { Activity, type ReactNode } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { pairOf, type Right } from '#lib/trade/people/rights.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { Obstacle, Placeholder } from '#ui/index.ts';

export interface Gate {
  allows(can: PermissionCheck): boolean;
  /** Completes "You do not have permission to …". */
  to: string;
  /** Said in place of that sentence. */
  refusal?: string;
  /** In place of "No access". */
  title?: string;
}

/** Opens to whoever holds one of the rights. */
export const needs = (rights: Right | readonly Right[], to: string): Gate => ({
  allows: (can) => [rights].flat().some((right) => can(...pairOf(right))),
  to,
});

export interface PermissionGateProps {
  right: Gate;
  /** The outlet at which the right is needed; by default the current one. */
  storeId?: string | null;
  /** Puts a page around the gate's own states, so that they have a title and a way out. */
  frame?(state: ReactNode): ReactNode;
  children: ReactNode;
}

/** Shows its children only once the right is known to be held. */
export function PermissionGate({ right, storeId, frame = (state) => state, children }: PermissionGateProps) {
  const { can, loading, unresolved } = usePermission(storeId);
  const known = !loading && !unresolved;
  if (known && !right.allows(can)) {
    const reason = right.refusal ?? `You do not have permission to ${right.to}. Ask a manager or owner.`;
    return frame(<Obstacle icon="lock-closed-outline" title={right.title ?? 'No access'} reason={reason} />);
  }
  return (
    <>
      {loading && frame(<Placeholder />)}
      {unresolved &&
        !loading &&
        frame(
          <Obstacle
            icon="hourglass-outline"
            title="Checking your access"
            reason="This device is busy. The screen opens by itself."
          />,
        )}
      {/* Hidden, not removed: rights are checked again when the network returns, and a half-filled form must survive. */}
      <Activity mode={known ? 'visible' : 'hidden'}>{children}</Activity>
    </>
  );
}
