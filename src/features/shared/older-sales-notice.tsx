import { formatStoreDate } from '#lib/calendar/index.ts';
import { salesAreHereSince } from '#services/sync/pull/older-sales.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner } from '#ui/index.ts';
import { useLocalQuery } from './use-local-query.ts';

interface Props {
  /** The first day of what is shown. Null for all time. */
  from: string | null;
}

/** On a new till the older sales come while people sell. Until then figures and lists that reach further back lack them. */
export function OlderSalesNotice({ from }: Props) {
  const store = useAuthStore((state) => state.selectedStore);
  const storeId = store?.id ?? null;
  const { data: since } = useLocalQuery((db) => salesAreHereSince(storeId, db), [storeId]);
  if (!since || (from && from.slice(0, 10) > since.slice(0, 10))) return null;
  return (
    <Banner icon="cloud-download-outline">
      Sales from before {formatStoreDate(since, store?.timezone)} are still arriving on this device, and are missing
      here.
    </Banner>
  );
}
