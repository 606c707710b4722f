import { jsonOrEmpty } from '#db/json-sql.ts';

const filled = (column: string): string => `NULLIF(trim(${column}), '')`;

/** SQL over an `orders` and a `customers` row: where an order goes. What its buyer entered, else where they are. */
export const deliveryAddressSql = (order: string, customer: string): string => `COALESCE(
  ${filled(`${order}.customer_address`)},
  (SELECT group_concat(trim(atom), ', ') FROM json_each(${jsonOrEmpty(`${order}.shipping_address`)})
    WHERE type = 'text' AND trim(atom) <> '' AND COALESCE(key, '') NOT IN ('name', 'phone', 'email')),
  NULLIF(concat_ws(', ', ${filled(`${customer}.address`)}, ${filled(`${customer}.town`)}), ''))`;
