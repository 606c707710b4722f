/*
 * Shows the catalog that a new product goes into, and in merchant mode lets the user change it.
 * The choice is not kept here: it arrives as `catalogId` and every change leaves through
 * `onCatalogId`. Chips appear only when there are several catalogs and the field is not locked;
 * otherwise one line of text names the catalog.
 */
import { useEffect, useEffectEvent } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { formatOutletCatalogHeader, NO_CATALOG_LABEL, pickDefaultCatalog } from '#services/catalog/outlet-catalog.ts';
import { merchantCatalogsQuery } from '#services/catalog/queries.ts';
import { FilterChip, HorizontalCarouselScrollView, Stack, Text } from '#ui/index.ts';
import { OutletCatalogHeader } from '../outlet-catalog-header.tsx';

interface CatalogFieldProps {
  mode: 'merchant' | 'store';
  merchantId?: string | null;
  catalogId?: string;
  storeId?: string | null;
  locked?: boolean;
  onCatalogId?(catalogId: string): void;
}

export function CreateProductCatalogField({
  mode,
  merchantId,
  catalogId,
  storeId,
  locked,
  onCatalogId,
}: CatalogFieldProps) {
  // Hooks have to run in every render, so store mode passes null here and returns only further
  // down.
  const catalogs =
    useCloudQuery(merchantCatalogsQuery, mode === 'merchant' && merchantId ? { merchantId } : null).data ?? [];
  // Undefined once a catalog is chosen, so the effect below cannot replace a choice with the
  // default.
  const defaultId = catalogId ? undefined : pickDefaultCatalog(catalogs)?.id;
  // Reads the newest `onCatalogId` without being a dependency, so a parent that passes a new
  // function each render does not set the effect off again.
  const choose = useEffectEvent((id: string) => onCatalogId?.(id));
  useEffect(() => {
    if (defaultId) choose(defaultId);
  }, [defaultId]);

  if (mode === 'store') return <OutletCatalogHeader storeId={storeId} />;
  const chosen = catalogs.find(({ id }) => id === catalogId);
  return (
    <Stack gap="sm" role="group" aria-label="Catalog">
      <Text weight="semiBold">Catalog</Text>
      {catalogs.length > 1 && !locked ? (
        <HorizontalCarouselScrollView>
          {catalogs.map(({ id, name }) => (
            <FilterChip key={id} label={name} selected={id === catalogId} onPress={() => onCatalogId?.(id)} />
          ))}
        </HorizontalCarouselScrollView>
      ) : (
        <Text tone="muted">
          {catalogs.length > 0 || catalogId ? formatOutletCatalogHeader(catalogId, chosen?.name) : NO_CATALOG_LABEL}
        </Text>
      )}
    </Stack>
  );
}
