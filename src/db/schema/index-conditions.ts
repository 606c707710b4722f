// Conditions of partial indexes. SQLite takes such an index only for a query that uses the very same words.

export const ONLINE_SALE_WITHOUT_STAGE = `lower(COALESCE(fulfillment_status, 'not_required')) = 'not_required'
  AND (lower(origin_platform) = 'marketplace' OR lower(channel) IN ('online_b2c', 'online_b2b'))`;
