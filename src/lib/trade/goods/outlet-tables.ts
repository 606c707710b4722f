/** What an outlet sells, and for how much. A changed row of these names no version, and says as an edit does when it was made. */
export const OUTLET_TABLES = ['store_products', 'store_product_sell_options'] as const;

export const isOutletTable = (table: string): boolean => OUTLET_TABLES.some((name) => name === table);
