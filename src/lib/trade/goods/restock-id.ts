import { seededUuid } from '../../seeded-ids.ts';

/** Two tills may void one sale, and the cloud restock it for them: all derive this id, so the goods come back once. */
export const voidRestockId = (saleId: string, productId: string | null): string =>
  seededUuid(`tavo:void-stock:${saleId}:${productId}`);
