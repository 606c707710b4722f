import { listMerchantCatalogs } from '../cloud/business/catalogs.ts';
import { cloudQuery } from '../cloud/query.ts';
import { listBusinessMedia } from './media-library.ts';

export const merchantCatalogsQuery = cloudQuery({
  name: 'catalog/catalogs',
  fetch: ({ merchantId }: { merchantId: string }) => listMerchantCatalogs(merchantId),
});

export const businessMediaQuery = cloudQuery({
  name: 'catalog/media',
  fetch: (
    { merchantId, ...filter }: { merchantId: string; storeId?: string | null; q: string; limit: number },
    signal,
  ) => listBusinessMedia(merchantId, filter, signal),
});
