/*
 * Edits the focus products of one month: which products, in what order, and the target of each in
 * units or revenue. The month's plan comes from a cloud query, and the form is keyed by its
 * content, so it starts afresh when the saved rows change. Products to add come from the local
 * catalog. On saving, the rows become save rows again and go out with the rows the form was opened
 * on, after which the query is refreshed.
 */
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatBusinessMonth } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { errorMessage } from '#lib/values.ts';
import { listLocalSellableProducts } from '#services/catalog/product-list.ts';
import { cycleSellableUom, formatFocusQty } from '#services/catalog/sellable-units.ts';
import {
  FIELD_PLAN_MAX_FOCUS,
  type FieldPlanProductTarget,
  FOCUS_UNAVAILABLE,
  saveFieldPlanProductTargets,
} from '#services/field/plan/field-plan-api.ts';
import {
  type FocusMetric,
  type FocusProductRow,
  focusRowsKey,
  focusUnitOf,
  loadFocusRows,
  rowToSaveRow,
  switchMetric,
  targetToSaveRow,
} from '#services/field/plan/focus-rows.ts';
import { AMOUNT_HINT, COUNT_HINT } from '#services/field/plan/goal-form.ts';
import { focusProductsQuery } from '#services/field/queries.ts';
import {
  Banner,
  Button,
  Card,
  FormError,
  Grid,
  IconButton,
  LoadState,
  MoneyField,
  moneyAsText,
  NumberField,
  numberAsText,
  Row,
  SearchableSelect,
  Segmented,
  Stack,
  showErrorToast,
  showSuccessToast,
  Text,
  type TextFieldProps,
  useAction,
  useForm,
} from '#ui/index.ts';
import styles from './plan.module.css';
import { type EditorProps, type MonthProps, MonthStepper, PlanForm, useSteadyAnswer } from './plan-parts.tsx';

const FIELD_PLAN_PRODUCT_METRICS = [
  { id: 'units', label: 'Units' },
  { id: 'revenue', label: 'Revenue' },
] as const;

/**
 * Called only while slots are left, so it needs no wording for 0.
 */
const fieldPlanFocusSlotsLabel = (count: number): string =>
  count === 1 ? 'One slot left on the grid.' : `${count} slots left on the grid.`;

interface FocusCardProps {
  row: FocusProductRow;
  /**
   * The target as last saved, absent for a product just added. Progress is shown only while the
   * row still uses the stored metric: switch a units target to revenue and the line disappears,
   * switch back and it returns. A matching target without progress reads as 0.
   */
  stored?: FieldPlanProductTarget;
  error: Pick<TextFieldProps, 'error' | 'data-form'>;
  onChange(change: Partial<FocusProductRow>): void;
  onRemove(): void;
}

function FocusCard({ row, stored, error, onChange, onRemove }: FocusCardProps) {
  const currency = useTillCurrency();
  // Converted here just to read the target value, so the sort order of 0 has no meaning.
  const [unit, saved, name] = [focusUnitOf(row), rowToSaveRow(row, 0), row.product_name];
  const isRevenue = row.metric_type === 'revenue';
  // Falsy for revenue, for a unit with a factor of 1, for invalid input and for an empty or zero
  // target, so no hint is shown then. For a larger unit the hint repeats the target as it would be
  // saved, formatted with a factor of 1.
  const inBase = !isRevenue && unit.conversion_factor !== 1 && saved !== 'invalid' && saved.target_value;
  // The cloud counts it in the metric that was saved.
  const actual = stored?.metric_type === row.metric_type ? (stored.progress?.outlet_actual ?? 0) : null;
  // Each press moves to the next unit in the product's list. Only the unit id changes; the typed
  // number stays as it is, so 5 of one unit becomes 5 of the next.
  const unitButton = (
    <Button
      size="sm"
      variant="secondary"
      icon="swap-horizontal"
      title={unit.name}
      aria-label={`Change the unit of ${name}, now ${unit.name}`}
      onPress={() => onChange({ target_uom_id: cycleSellableUom(row.uom_list, unit.uom_id)?.uom_id ?? null })}
    />
  );
  // Shared by both fields. The form's error is spread in, so a row refused on saving shows its
  // message at its own target.
  const target = { label: 'Target', 'aria-label': `${name} target`, ...error };
  const type = (target: string) => onChange({ target });
  return (
    <Card>
      <Stack gap="md">
        <Row gap="sm">
          <Text as="h3" weight="bold" lines={2} className={styles.name}>
            {name}
          </Text>
          <IconButton icon="close" label={`Remove ${name}`} onPress={onRemove} />
        </Row>
        <Segmented<FocusMetric>
          label={`${name} is measured in`}
          options={FIELD_PLAN_PRODUCT_METRICS}
          value={row.metric_type}
          onChange={(metric) => onChange(switchMetric(row, metric))}
        />
        {isRevenue ? (
          <MoneyField
            {...target}
            prefix={undefined}
            align="start"
            suffix={currency}
            {...moneyAsText(row.target, type)}
          />
        ) : (
          <NumberField
            {...target}
            suffix={row.uom_list.length > 1 ? unitButton : unit.name}
            hint={inBase ? `That is ${formatFocusQty(inBase, 1)}.` : undefined}
            {...numberAsText(row.target, type)}
          />
        )}
        {actual !== null && (
          <Text as="p" variant="sm" tone="muted" numeric>
            The outlet so far:{' '}
            {isRevenue ? formatCurrency(actual, currency) : formatFocusQty(actual, unit.conversion_factor, unit.name)}
          </Text>
        )}
      </Stack>
    </Card>
  );
}

/**
 * Taken from the query's fetch, so the form follows the shape of the answer without a type of its
 * own.
 */
type Loaded = Awaited<ReturnType<typeof focusProductsQuery.fetch>>;

function FocusForm({ storeId, unsaved, month, loaded }: EditorProps & { month: string; loaded: Loaded }) {
  const products = useLocalQuery((db) => listLocalSellableProducts(storeId, undefined, db), [storeId]);
  const form = useForm({
    initial: { rows: loaded.rows },
    async onSubmit({ rows }) {
      // The targets as they were loaded, in the shape used for saving. They supply the rows nobody
      // touched and are also sent along as the loaded state.
      const opened = loaded.plan.products.map(targetToSaveRow);
      // Untouched is judged by object identity. An edit replaces the row with a new object, so it
      // no longer counts as untouched, even if the old value is typed back. The sort order is
      // always the present position: remove A from A, B, C, and B and C keep their values but go
      // out as 0 and 1.
      const products = rows.map((row, index) => {
        // What was not touched goes back as it came, and not as it reads in the form.
        const untouched = loaded.rows.includes(row) && opened.find(({ product_id }) => product_id === row.product_id);
        const saved = untouched ? { ...untouched, sort_order: index } : rowToSaveRow(row, index);
        if (saved !== 'invalid') return saved;
        // The first invalid row stops the whole save before anything is sent. The error's name
        // must match the one asked for with errorAt in the render, or the message would reach no
        // card.
        throw new FormError({ [`rows.${index}`]: row.metric_type === 'revenue' ? AMOUNT_HINT : COUNT_HINT });
      });
      // The success message and the refresh come after the awaited save, so a failed one leads to
      // neither.
      await saveFieldPlanProductTargets(storeId, { month, products, loaded: { products: opened } });
      showSuccessToast(`Focus products saved for ${formatBusinessMonth(month)}`);
      await refreshQueries(focusProductsQuery);
    },
  });
  const { rows } = form.values;
  // The lower of the two limits applies. If the plan allowed 6, the constant were 5 and there were
  // 3 rows, 2 would be free. With more rows than the limit this is negative, and the picker is
  // hidden as it is at 0.
  const free = Math.min(loaded.plan.max_products, FIELD_PLAN_MAX_FOCUS) - rows.length;
  // A chosen product is not offered again. Rows are keyed and matched to stored targets by product
  // id, so a duplicate would confuse both.
  const offered = (products.data ?? []).filter(({ id }) => !rows.some((row) => row.product_id === id));

  // The new product starts as an empty units target and goes through loadFocusRows, which gives it
  // the same row shape as the loaded ones. If that fails, the form is left unchanged and a toast
  // tells why.
  const add = useAction(async (product_id: string) => {
    const product_name = offered.find(({ id }) => id === product_id)?.name ?? null;
    const blank = { product_id, product_name, metric_type: 'units', target_value: null, target_uom_id: null };
    try {
      form.set({ rows: [...rows, ...(await loadFocusRows(storeId, [blank]))] });
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not add this product'));
    }
  });

  // The form's own dirty flag is narrowed by comparing contents. Adding a product and removing it
  // again brings back the loaded key, so the form counts as clean.
  return (
    <PlanForm
      form={{ ...form, dirty: form.dirty && focusRowsKey(rows) !== focusRowsKey(loaded.rows) }}
      unsaved={unsaved}
      saveTitle="Save focus products"
      month={month}
    >
      {!loaded.apiAvailable && <Banner tone="warning">{FOCUS_UNAVAILABLE}</Banner>}
      {rows.length === 0 && <Text tone="muted">No focus products in {formatBusinessMonth(month)} yet.</Text>}
      <Grid min={250}>
        {rows.map((row, index) => (
          <FocusCard
            key={row.product_id}
            row={row}
            stored={loaded.plan.products.find(({ product_id }) => product_id === row.product_id)}
            error={form.errorAt(`rows.${index}`)}
            onChange={(change) => form.set({ rows: rows.with(index, { ...row, ...change }) })}
            onRemove={() => form.set({ rows: rows.toSpliced(index, 1) })}
          />
        ))}
      </Grid>
      {free > 0 && (
        <SearchableSelect
          label="Add a focus product"
          placeholder="Choose a product"
          hint={fieldPlanFocusSlotsLabel(free)}
          error={products.error && errorMessage(products.error)}
          options={offered.map(({ id, name, sku }) => ({ id, label: name, meta: sku ?? undefined }))}
          value={null}
          onChange={add.run}
        />
      )}
    </PlanForm>
  );
}

/**
 * The month stepper stands outside the load state, so one can move on while a month is loading or
 * has failed.
 */
export function FieldPlanFocusProducts({ month, onMonth, ...editor }: EditorProps & MonthProps) {
  const saved = useCloudQuery(focusProductsQuery, { storeId: editor.storeId, month });
  // While there are unsaved changes, a newer answer for the same month is held back. Passing it on
  // would change the form's key below and throw the edits away.
  const plan = useSteadyAnswer(saved, month, editor.unsaved.dirty);
  return (
    <>
      <MonthStepper month={month} onMonth={onMonth} />
      <LoadState shape="form" of={plan}>
        {(loaded) => <FocusForm key={month + focusRowsKey(loaded.rows)} {...editor} month={month} loaded={loaded} />}
      </LoadState>
    </>
  );
}
