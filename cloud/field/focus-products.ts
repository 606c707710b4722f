// A plan of focus products is kept for each month. A device's rows have no month, so it gets the current plan only.
import { wordsOf } from '#db/schema/index.ts';
import { storeLocalDayBounds } from '#lib/calendar/index.ts';
import { rebase } from '#lib/rebase.ts';
import { shiftMonthKey } from '#lib/trade/field/calendar.ts';
import { inDays, productsSoldSql } from '#lib/trade/field/dated-money-sql.ts';
import { asRecords, firstNumber, firstText, isEqual, type JsonRecord, parseJson } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { noteFieldChanges, withLoaded } from '../core/field-changes.ts';
import { requireOneOf, requireText } from '../core/input.ts';
import { found, invalid } from '../core/refusal.ts';
import { create, remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';

const MAX_PRODUCTS = 5;

/** "2026-03-01" for "2026-03"; this month's when none is named. */
export function monthStartOf(cloud: Cloud, month?: unknown): string {
  const text = (firstText(month) ?? cloud.nowIso()).slice(0, 7);
  if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(text)) throw invalid('month', 'Write the month as YYYY-MM.');
  return `${text}-01`;
}

/**
 * Two kinds of row share `cloud_state`: `focus:<store>:<month start>` holds a month's plan as
 * JSON, and `focus:<store>` holds the month whose plan the devices have.
 */
const planId = (storeId: string, monthStart: string): string => `focus:${storeId}:${monthStart}`;

const storedPlan = (cloud: Cloud, storeId: string, monthStart: string): JsonRecord[] =>
  asRecords(parseJson(cloud.db.get('cloud_state', planId(storeId, monthStart))?.value));

/**
 * Replaces the outlet's rows by the stored plan of the current month, whatever month was just
 * saved. Saving April's plan in March therefore writes March's rows again, and April's stay in
 * `cloud_state` until the month turns.
 */
function publish(cloud: Cloud, store_id: string): void {
  const monthStart = monthStartOf(cloud);
  remove(cloud, 'outlet_product_sales_targets', { store_id });
  for (const target of storedPlan(cloud, store_id, monthStart)) {
    create(cloud, 'outlet_product_sales_targets', { ...target, store_id });
  }
  // `turnFocusMonth` compares this marker with the current month. If it were left as it was, every
  // call after the month has turned would write the rows again.
  save(cloud, 'cloud_state', { id: `focus:${store_id}`, value: monthStart });
}

/** Once the month has turned, the devices lose last month's focus products and get this month's. */
export function turnFocusMonth(cloud: Cloud, storeId: string): void {
  // An outlet without a marker has had nothing published, so there is nothing to turn.
  const published = cloud.db.get('cloud_state', `focus:${storeId}`)?.value;
  if (published && published !== monthStartOf(cloud)) publish(cloud, storeId);
}

function targetOf(cloud: Cloud, store: Row<'stores'>, form: JsonRecord, index: number) {
  // Looking the product up by id and business together keeps another business's product out of the
  // plan.
  const ofBusiness = { id: requireText(form, 'product_id'), merchant_id: store.merchant_id };
  const { id: product_id } = found(cloud.db.find('products', ofBusiness), 'Product');
  // Null means that no amount was set, and it stays null below, as zero stays zero. Other amounts
  // are rounded to whole numbers: 12.6 is stored as 13.
  const value = firstNumber(form.target_value);
  if (value !== null && value < 0) throw invalid('target_value', 'A target cannot be below zero.');
  const uom_id = firstText(form.target_uom_id);
  // A unit that the product has no stack for still gets its name from `global_units`, and a
  // conversion factor of 1.
  const unit = cloud.db.find('product_uom_stacks', { product_id, uom_id, deleted_at: null });
  return {
    product_id,
    metric_type: requireOneOf(form, 'metric_type', wordsOf('outlet_product_sales_targets', 'metric_type')),
    target_value: value && Math.round(value),
    target_uom_id: uom_id,
    target_uom_name: firstText(unit?.display_name, cloud.db.get('global_units', uom_id)?.name),
    conversion_factor: unit?.conversion_factor ?? 1,
    sort_order: firstNumber(form.sort_order) ?? index,
  };
}

type Target = ReturnType<typeof targetOf>;

/** A target is one value: an amount must not end up under a colleague's unit. */
const asChoice = ({ product_id: id, metric_type, target_value, target_uom_id }: Target) => ({
  id,
  target: JSON.stringify([metric_type, target_value, target_uom_id]),
});

/**
 * Has the same shape and order as the target that `asChoice` builds, so that the two can be
 * compared as strings.
 */
const NO_TARGET = JSON.stringify(['units', null, null]);

/** What was changed since the form was opened, on top of the plan as it stands. */
function joinPlans(cloud: Cloud, loaded: Target[], wanted: Target[], stands: Target[]): Target[] {
  const from = loaded.map(asChoice);
  const to = wanted.map(asChoice);
  const onto = stands.map(asChoice);
  const isIn = (plan: typeof from, id: string) => plan.some((each) => each.id === id);
  // A product that both people have added was not in the form as it was opened. It gets an entry
  // without an amount there, so that both additions are compared with the same start.
  const addedByBoth = onto.filter(({ id }) => isIn(to, id) && !isIn(from, id));
  const joined = rebase([...from, ...addedByBoth.map(({ id }) => ({ id, target: NO_TARGET }))], to, onto);
  // The form itself had at most five, but the joined plan can have more. If it was opened empty,
  // four were chosen and a colleague saved two others meanwhile, six are joined and the message
  // asks to remove one.
  if (joined.length > MAX_PRODUCTS) {
    const theirs = onto.filter(({ id }) => !isIn(from, id) && !isIn(to, id));
    const names = theirs.map(({ id }) => cloud.db.get('products', id)?.name ?? 'a product').join(' and ');
    throw invalid(
      'products',
      `Somebody else has added ${names} meanwhile, and a month has at most ${MAX_PRODUCTS} focus products. Remove ${joined.length - MAX_PRODUCTS} of yours, then save again.`,
    );
  }
  // A joined choice has just an id and a target string, so the full target is looked up again. The
  // wanted plan comes first: where both have an equal choice, its unit name and conversion factor
  // are kept. The order is numbered anew from 0.
  const all = [...wanted, ...stands];
  return joined.flatMap((choice, sort_order) => {
    const target = all.find((each) => isEqual(asChoice(each), choice));
    return target ? { ...target, sort_order } : [];
  });
}

/** The plans of later months have no rows yet, but it is known who set what. */
function noteTargets(cloud: Cloud, id: string, loaded: Target[], before: Target[], after: Target[]): void {
  // A product that is missing from a plan becomes a row with a null target and a `deleted_at`, so
  // that adding or dropping it shows as changed fields. The id contains the month, which keeps the
  // same product in two months apart.
  const rowOf = (plan: Target[], product_id: string) => {
    const target = plan.find((each) => each.product_id === product_id);
    const choice = target
      ? { ...target, target: asChoice(target).target, deleted_at: null }
      : { target: null, deleted_at: 'removed' };
    return { ...choice, product_id, id: `${id}:${product_id}` };
  };
  for (const product_id of new Set([...before, ...after].map((target) => target.product_id)))
    withLoaded(cloud, rowOf(loaded, product_id), () =>
      noteFieldChanges(cloud, 'outlet_product_sales_targets', rowOf(after, product_id), rowOf(before, product_id)),
    );
}

/** `loaded` is the plan that the form was opened with. */
export function saveProductPlan(
  cloud: Cloud,
  store: Row<'stores'>,
  monthStart: string,
  forms: JsonRecord[],
  loaded?: JsonRecord[],
): void {
  if (forms.length > MAX_PRODUCTS) throw invalid('products', `Choose at most ${MAX_PRODUCTS} focus products.`);
  const read = (form: JsonRecord, index: number) => targetOf(cloud, store, form, index);
  // The index is taken before sorting, so a form without a `sort_order` is placed by where it
  // stood in the request.
  const wanted = forms.map(read).sort((a, b) => a.sort_order - b.sort_order);
  if (new Set(wanted.map((target) => target.product_id)).size < wanted.length) {
    throw invalid('products', 'Choose each product once.');
  }
  const id = planId(store.id, monthStart);
  const stands = storedPlan(cloud, store.id, monthStart) as Target[];
  // Without `loaded`, the plan as it stands counts as what the form showed. A product that is
  // missing from `forms` is then one that was removed.
  const shown = loaded?.map(read) ?? stands;
  const plan = joinPlans(cloud, shown, wanted, stands);
  noteTargets(cloud, id, shown, stands, plan);
  save(cloud, 'cloud_state', { id, value: JSON.stringify(plan) });
  // `publish` reads the plan back from `cloud_state`, so it has to come after the save.
  publish(cloud, store.id);
}

/** As on the reps' phones, but of the whole outlet. A month that is over stays as it was. */
const SOLD_SQL = productsSoldSql(
  { store: '?1', sale: 'TRUE', entry: 'TRUE', ...inDays('?2', '?3') },
  '(SELECT value FROM json_each(?4))',
);

export function productPlan(cloud: Cloud, store: Row<'stores'>, month_start: string) {
  const plan = storedPlan(cloud, store.id, month_start);
  // A month runs from its first local midnight at the outlet to that of the next month: "2026-03"
  // gives the starts of 1 March and 1 April in the store's timezone.
  const startOf = (month: string) => storeLocalDayBounds(`${month}-01`, store.timezone).startIso;
  const month = month_start.slice(0, 7);
  const sold = cloud.db.all<{ productId: string; revenue: number; units: number }>(
    SOLD_SQL,
    store.id,
    startOf(month),
    startOf(shiftMonthKey(month, 1)),
    JSON.stringify(plan.map((target) => target.product_id)),
  );
  const products = plan.map((target) => {
    // A product without sales has no row here, and its progress is 0. A target by revenue is
    // measured in revenue, any other in units.
    const own = sold.find(({ productId }) => productId === target.product_id);
    return {
      ...target,
      product_name: cloud.db.get('products', String(target.product_id))?.name ?? null,
      progress: { outlet_actual: own?.[target.metric_type === 'revenue' ? 'revenue' : 'units'] ?? 0 },
    };
  });
  return { month_start, max_products: MAX_PRODUCTS, products };
}
