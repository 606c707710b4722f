// The only file that knows the query library, so that every screen loads and fails alike.
import { QueryClient, useQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { isConnectivityFailure, isDeviceOffline } from '#services/cloud/api-failures.ts';
import type { CloudQuery } from '#services/cloud/query.ts';
import { type AuthStoreState, useAuthStore } from '#state/auth-store.ts';
import type { Loadable } from '#ui/index.ts';

const client = new QueryClient({
  // In any other network mode the library waits offline without a word. A retry would add 15 seconds of skeleton.
  defaultOptions: { queries: { networkMode: 'always', retry: false } },
});

const scopeOf = ({ isAuthenticated, user, selectedStore }: AuthStoreState) =>
  [isAuthenticated && user?.id, selectedStore?.merchant_id, selectedStore?.id].join(':');

useAuthStore.subscribe((now, before) => {
  if (scopeOf(now) !== scopeOf(before)) client.clear();
});

async function reread(queryKey: unknown[]): Promise<void> {
  // A read that is already on its way may predate the change, and the library would just wait for it.
  await client.cancelQueries({ queryKey });
  await client.invalidateQueries({ queryKey });
}

/** After a write: reads these again where they are shown. Resolves once the answers are in, and never rejects. */
export async function refreshQueries(...queries: { name: string }[]): Promise<void> {
  await Promise.all(queries.map(({ name }) => reread([name])));
}

/** After a write whose answer says what stands now: puts that in, where reading all again would cost a phone its data. */
export async function editAnswer<Params, Data>(
  query: CloudQuery<Params, Data>,
  params: NoInfer<Params>,
  edit: (data: Data) => Data,
): Promise<void> {
  const queryKey = [query.name, scopeOf(useAuthStore.getState()), params];
  await client.cancelQueries({ queryKey });
  client.setQueryData(queryKey, (data?: Data) => data && edit(data));
}

/** At a switch of business: drops every answer that no screen shows. */
export const dropUnusedQueries = (): void => client.removeQueries({ type: 'inactive' });

export interface CloudResult<Data> extends Loadable<Data> {
  needsNetwork: boolean;
  reload(): Promise<void>;
}

/**
 * Reads when the screen is shown, when `params` change and when the network returns; with null `params` it waits.
 * `data` always belongs to the current params, user and outlet, and outlasts a failed refresh.
 */
export function useCloudQuery<Params, Data>(
  query: CloudQuery<Params, Data>,
  params: NoInfer<Params> | null,
): CloudResult<Data> {
  const { isOnline } = useNetworkStatus();
  const queryKey = [query.name, useAuthStore(scopeOf), params];
  const canRead = isOnline || query.offline !== undefined;

  /** A server that is down takes no more from people than a network that is gone. The failure still stands above it. */
  async function showOwnCopy(): Promise<void> {
    if (client.getQueryData(queryKey) !== undefined) return;
    const copy = await attempt(`[CloudQuery] ${query.name} has no copy`, () => query.offline?.(params as Params));
    // An empty list of what was never read here would say that there is nothing.
    if (copy != null && !(Array.isArray(copy) && copy.length === 0)) client.setQueryData(queryKey, copy);
  }

  async function read({ signal }: { signal: AbortSignal }): Promise<Data> {
    try {
      return await (!isOnline && query.offline
        ? query.offline(params as Params)
        : query.fetch(params as Params, signal));
    } catch (cause) {
      if (isOnline && !signal.aborted && isConnectivityFailure(cause)) await showOwnCopy();
      if (cause instanceof UserError) throw cause;
      console.error(`[CloudQuery] ${query.name} failed:`, cause);
      throw new UserError(query.failure ?? 'Something went wrong.', { cause });
    }
  }

  const enabled = params !== null && canRead;
  const result = useQuery({ queryKey, queryFn: read, enabled, refetchOnWindowFocus: !query.isLarge }, client);
  const reload = () => reread(queryKey);

  const wasOnline = useRef(isOnline);
  const changeSource = useEffectEvent(() => query.offline && void reload());
  useEffect(() => {
    if (wasOnline.current !== isOnline) changeSource();
    wasOnline.current = isOnline;
  }, [isOnline]);

  const { data, error } = result;
  const needsNetwork = !canRead || isDeviceOffline(error);
  return { data, error, needsNetwork, loading: data === undefined && !error && !needsNetwork, reload };
}
