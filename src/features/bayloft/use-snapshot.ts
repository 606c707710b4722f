import { useEffect, useMemo, useRef, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import type { BayloftLiveContext } from '#services/bayloft/live-types.ts';
import type { BayloftSnapshot } from '#services/bayloft/model.ts';
import { forgetWarehouseScope, placeRightsKey } from '#services/bayloft/places.ts';
import { emptySnapshot, loadFirstLook, loadSnapshot } from '#services/bayloft/snapshot.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnShown } from '#ui/index.ts';

export type Hydrate = 'loading' | 'ready' | 'failed';

interface Held {
  /** Whose it is: a load that ends after a switch of outlet or user must not be shown. */
  owner: string;
  turn: number;
  snapshot: BayloftSnapshot;
}

/** The open outlet's snapshot: the newer of the last load and of what the last command brought back. */
export function useSnapshot() {
  const storeId = useAuthStore((state) => state.selectedStore?.id ?? state.currentStoreId ?? '');
  const merchantId = useAuthStore((state) => state.selectedStore?.merchant_id ?? null);
  const actorUserId = useAuthStore((state) => state.user?.id ?? null);
  const actorName = useAuthStore(({ user }) => personName(user) ?? 'You');
  const { can, loading: rightsLoading } = usePermission(storeId || null);
  const context: BayloftLiveContext = useMemo(
    () => ({ storeId, merchantId, actorUserId, actorName, can }),
    [storeId, merchantId, actorUserId, actorName, can],
  );
  const owner = `${storeId}:${merchantId}:${actorUserId}`;
  const turns = useRef(0);
  const [brought, setBrought] = useState<Held>();

  const [firstLook, setFirstLook] = useState<Held>();
  const lookedFor = useRef<string>(null);

  async function read(db?: LocalDb): Promise<Held | undefined> {
    if (!storeId || rightsLoading) return undefined;
    if (lookedFor.current !== owner) {
      lookedFor.current = owner;
      setFirstLook({ owner, turn: 0, snapshot: await loadFirstLook(context, db) });
    }
    return { owner, turn: ++turns.current, snapshot: await loadSnapshot(context, db) };
  }

  // Only the cloud knows which warehouses serve the outlet, so the network's return is a reason to load.
  const { isOnline } = useNetworkStatus();
  // `can` is new each time the rights are confirmed, which is no reason to read a whole catalog again.
  const load = useLocalQuery(read, [owner, actorName, placeRightsKey(can), rightsLoading, isOnline]);

  // A hidden screen hears of no sale, so what it held is old until the next load.
  const [leftAtTurn, setLeftAtTurn] = useState(0);
  useOnShown(() => () => {
    setLeftAtTurn(turns.current);
    forgetWarehouseScope();
  });

  const held = [load.data, brought]
    .filter((each): each is Held => each?.owner === owner)
    .sort((a, b) => b.turn - a.turn)[0];
  const empty = useMemo(() => emptySnapshot(context), [context]);
  const waiting = load.error ? 'failed' : 'loading';
  const hydrate: Hydrate = held || !storeId ? 'ready' : waiting;
  const early = hydrate === 'loading' && firstLook?.owner === owner ? firstLook : undefined;
  const snapshot = (held ?? early)?.snapshot ?? empty;

  const latest = useRef({ owner, hydrate, context, snapshot });
  const waitingCommands = useRef<(() => void)[]>([]);
  useEffect(() => {
    latest.current = { owner, hydrate, context, snapshot };
    for (const goOn of waitingCommands.current.splice(0)) goOn();
  });

  /** What a command works on, once it is there. Null if by then another outlet is open or somebody else signed in. */
  async function whenLoaded() {
    const isLoading = () => latest.current.owner === owner && latest.current.hydrate === 'loading';
    while (isLoading()) await new Promise<void>((goOn) => waitingCommands.current.push(goOn));
    return latest.current.owner === owner ? latest.current : null;
  }

  return {
    context,
    hydrate,
    whenLoaded,
    isFresh: held !== undefined && (held.turn > leftAtTurn || load.error !== null),
    /** Still loading, but the top of the stock list and the history can be drawn. */
    hasFirstLook: early !== undefined,
    snapshot,
    reload: load.reload,
    hold: (snapshot: BayloftSnapshot) => setBrought({ owner, turn: ++turns.current, snapshot }),
  };
}
