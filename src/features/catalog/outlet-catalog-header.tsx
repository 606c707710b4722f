/*
 * Shows the name of an outlet's catalog, looked up locally by the outlet's id. A given `storeId`
 * wins over the selected outlet; with neither, nothing is drawn, and until a name is there a
 * placeholder fills the line.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { resolveOutletCatalogHeader } from '#services/catalog/outlet-catalog.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Text, WORDS_TO_COME } from '#ui/index.ts';

/** Names the catalog that an outlet sells from, by default the open one. */
export function OutletCatalogHeader({ storeId }: { storeId?: string | null }) {
  const id = useAuthStore((state) => storeId || state.selectedStore?.id);
  const header = useLocalQuery(async (db) => id && resolveOutletCatalogHeader(id, db), [id]);
  if (!id) return null;
  return (
    <Text as="p" variant="sm" weight="semiBold" tone="neutral" lines={1}>
      {header.data ?? WORDS_TO_COME}
    </Text>
  );
}
