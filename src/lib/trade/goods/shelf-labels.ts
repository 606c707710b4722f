// Each outlet sorts its goods in its own way. Where it has not sorted a product, the label that this came with holds.

/** SQL: what the outlet chose for the product; '' is no label, null no choice. */
export const chosenLabelSql = (storeId: string, product = 'p'): string =>
  `(SELECT shelf_label_id FROM store_products WHERE store_id = ${storeId} AND product_id = ${product}.id)`;

/** SQL for the id of the label that the product was put under, from what the outlet `chose`. It may have been deleted since. */
export const shelfLabelSql = (chosen: string, product = 'p'): string =>
  `nullif(coalesce(${chosen}, ${product}.shelf_label_id), '')`;

/** SQL over the label `pc`: a deleted one is on no shelf, and its goods are without. */
export const LIVE_LABEL_SQL = '(pc.deleted_at IS NULL AND coalesce(pc.is_active, 1))';

/** SQL: joins the label of that id as `pc`, whose columns then say where the product stands. */
export const shelfJoinSql = (labelId: string): string =>
  `LEFT JOIN product_categories pc ON pc.id = ${labelId} AND ${LIVE_LABEL_SQL}`;

interface NamedLabel {
  id: string;
  name: string;
  is_active: number | null;
}

const keyOf = (name: string) => name.trim().toLowerCase();

/** The other label that has the name already. Nothing would tell the two apart where a label is chosen. */
export const namesakeOf = <Label extends NamedLabel>(labels: readonly Label[], name: string, id?: string) =>
  labels.find((label) => label.id !== id && label.is_active !== 0 && keyOf(label.name) === keyOf(name));
