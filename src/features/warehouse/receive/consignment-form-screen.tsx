import { useState } from 'react';
import { usePermission, useSeesCost } from '#features/auth/use-permission.ts';
import { agreesToCosts, costDoubtText } from '#features/catalog/cost-doubt.ts';
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { notedFields } from '#features/shared/use-kept.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { localDateString } from '#lib/dates.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { formatAmount, formatCurrency } from '#lib/money.ts';
import { unitNameFor } from '#lib/quantity.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { errorMessage, sumBy } from '#lib/values.ts';
import { factorOf, type LineUnit, lineQtyError, unitOfLine } from '#services/warehouse/form-lines.ts';
import { outletSuppliersQuery } from '#services/warehouse/queries.ts';
import {
  buyUnitCostCents,
  checkedEntry,
  doubtfulCostOf,
  inBuyUnit,
  lineCostError,
  lineTotalCents,
  type ReceiveLine,
  type ReceiveProgress,
  receiveHint,
  receiveLineOf,
  saveReceiveEntry,
  withdrawEntry,
} from '#services/warehouse/receive-entry.ts';
import {
  Banner,
  Button,
  cx,
  DatePickerField,
  EmptyState,
  Grid,
  Icon,
  ListRow,
  Pressable,
  Row,
  SearchableSelect,
  Sheet,
  StatusBadge,
  showInfo,
  Text,
  TextField,
  Total,
  useAction,
} from '#ui/index.ts';
import { addSupplier } from '../create-links.ts';
import { LineCost, LineQuantity, Named } from '../lines/line-input.tsx';
import styles from '../lines/lines.module.css';
import { LinesEditor } from '../lines/lines-editor.tsx';
import { PaperPage, showSaveFailure } from '../lines/paper-page.tsx';
import { usePaper } from '../lines/use-paper.ts';
import { NewSupplierLink } from '../new-supplier-link.tsx';
import { useOutletProducts } from '../use-outlet-products.ts';

const LIST = '/warehouse/stock-receive';
const BLANK = { product: null, qty: null, cost: null, uomId: '', uomList: [] };

interface Delivery {
  supplierId: string | null;
  reference: string;
  /** Today, until another day is chosen. */
  expectedDate?: string;
  warehouseId?: string;
  lines: ReceiveLine[];
  /** From the first try on. */
  progress?: ReceiveProgress;
}

const BLANK_DELIVERY: Delivery = { supplierId: null, reference: '', lines: [] };

/** Each delivery has a form of its own. */
export function ConsignmentFormScreen() {
  const [paper, setPaper] = useState(0);
  const storeId = useScopeOutletId() ?? undefined;
  return <ConsignmentForm key={`${storeId}:${paper}`} storeId={storeId} onDone={() => setPaper(paper + 1)} />;
}

function ConsignmentForm({ storeId, onDone }: { storeId?: string; onDone(): void }) {
  const currency = useTillCurrency();
  const { guard } = usePermission();
  const seesCost = useSeesCost();
  const goBack = useSafeBackHandler(LIST);
  const suppliers = useCloudQuery(outletSuppliersQuery, { storeId: storeId ?? '' });
  const products = useOutletProducts();
  const form = usePaper<ReceiveLine, Delivery>(`delivery:${storeId}`, BLANK_DELIVERY);
  const { paper, change: changePaper, setLines, warehouse, options, choose } = form;
  const { supplierId, reference, expectedDate = localDateString(), lines } = paper;
  const [unitsOf, setUnitsOf] = useState<string>();
  const [tried, setTried] = useState(false);
  const noteProgress = () =>
    notedFields(paper.progress ?? { key: newSyncUuid() }, (progress) => changePaper({ progress }));
  const destinationId = warehouse?.id ?? null;

  function startAnew(): void {
    form.clear();
    onDone();
  }

  function doubtOn(line: ReceiveLine): string | null {
    const doubt = seesCost && doubtfulCostOf(line);
    return doubt ? costDoubtText(doubt, currency) : null;
  }

  const isSaved = Boolean(paper.progress?.entryId);
  const save = useAction(async () => {
    if (!guard('warehouse', 'update')) return;
    setTried(true);
    const entry = { storeId, supplierId, destinationId, reference, expectedDate, lines, seesCost };
    const doubts = lines.flatMap((line) => {
      const doubt = doubtOn(line);
      return doubt ? `${line.product?.name}: ${doubt}` : [];
    });
    try {
      if (!isSaved && checkedEntry(entry) && !(await agreesToCosts(doubts))) return;
      await saveReceiveEntry(entry, noteProgress());
    } catch (error) {
      return showSaveFailure(error, 'Failed to save receive stock entry');
    }
    startAnew();
    router.replace(LIST);
  });
  const correct = useAction(async () => {
    try {
      await withdrawEntry(noteProgress());
    } catch (error) {
      showInfo('The entry could not be changed', errorMessage(error));
    }
  });
  const isWaiting = isSaved && !save.busy;
  const locked = save.busy || isSaved;

  function cells(line: ReceiveLine, change: (fields: Partial<ReceiveLine>) => void, row: number) {
    const { product, qty, cost, uomList } = line;
    const unit = unitOfLine(line);
    return (
      <>
        <Named name="Unit">
          <Pressable className={styles.cell} disabled={!product || !unit} onPress={() => setUnitsOf(line.id)}>
            <span>
              {product ? unitName(unit) : '—'} {uomList.length > 1 && <Icon name="chevron-down" size={14} />}
            </span>
            {factorOf(unit) > 1 && <small>×{factorOf(unit)}</small>}
          </Pressable>
        </Named>
        <Named name={unit ? unitNameFor(2, unitName(unit)) : 'Quantity'}>
          <LineQuantity
            label={`Quantity row ${row}`}
            line={line}
            error={product && (tried || qty !== null) ? lineQtyError(line) : null}
            onChange={(qty) => change({ qty })}
          />
        </Named>
        {seesCost && (
          <>
            <Named name={unit ? `Cost per ${unitName(unit).toLowerCase()}` : 'Cost'}>
              <LineCost
                label={`Cost row ${row}`}
                value={cost}
                error={product && tried ? lineCostError(cost) : null}
                onChange={(cost) => change({ cost })}
              />
            </Named>
            <Named name="Total">
              <span className={cx(styles.cell, styles.figure)}>{formatAmount(lineTotalCents(line))}</span>
            </Named>
          </>
        )}
      </>
    );
  }

  return (
    <PaperPage
      subtitle="From a supplier into a warehouse"
      onBack={goBack}
      reads={[suppliers, products]}
      failure="Failed to load suppliers or products"
      offlineText="Connect to receive stock."
      locked={locked}
      notice={
        isWaiting && (
          <Banner
            tone="warning"
            title="Saved, but the posting was not confirmed."
            action={
              <Row wrap>
                <Button size="sm" variant="secondary" title="Change it" loading={correct.busy} onPress={correct.run} />
                <Button size="sm" variant="secondary" title="New entry" onPress={startAnew} />
              </Row>
            }
          >
            Post it again: its stock arrives only once. It is also in the list of entries.
          </Banner>
        )
      }
      footer={
        <>
          {seesCost && (
            <Total
              label="Total cost"
              cents={sumBy(lines, (line) => (line.product ? lineTotalCents(line) : 0))}
              currency={currency}
            />
          )}
          {lines.length > 0 && !isWaiting && (
            <Button
              size="lg"
              variant="secondary"
              title="Discard"
              disabled={save.busy}
              onPress={async () => (await form.mayDiscard('Discard this delivery?')) && startAnew()}
            />
          )}
          <Button
            size="lg"
            title={isWaiting ? 'Post Entry' : 'Save and post'}
            needsNetwork
            loading={save.busy}
            onPress={save.run}
          />
        </>
      }
    >
      {suppliers.data?.length === 0 && (
        <Banner
          title="No suppliers assigned to this outlet"
          action={<Button size="sm" variant="secondary" title="Add supplier" needsNetwork onPress={addSupplier} />}
        />
      )}
      <Grid min={320} align="start">
        <SearchableSelect
          label="Supplier"
          placeholder="Select supplier"
          emptyText="No suppliers found."
          hint={<NewSupplierLink onAdded={(supplierId) => changePaper({ supplierId })} />}
          options={suppliers.data?.map(({ id, vendor_name }) => ({ id, label: vendor_name })) ?? []}
          value={supplierId}
          onChange={(supplierId) => changePaper({ supplierId })}
        />
        <SearchableSelect label="Destination warehouse" options={options} value={destinationId} onChange={choose} />
        <TextField
          data-wants-codes
          label="Reference"
          placeholder="Waybill or order number"
          value={reference}
          onChange={(reference) => changePaper({ reference })}
        />
        <DatePickerField
          label="Expected delivery"
          value={expectedDate}
          onChange={(expectedDate) => changePaper({ expectedDate })}
        />
      </Grid>
      <LinesEditor<ReceiveLine>
        lines={lines}
        setLines={setLines}
        cells={cells}
        products={products.data ?? []}
        blank={BLANK}
        lineOf={(product) => receiveLineOf(storeId ?? '', product)}
        captions={['Item', 'Unit', 'Quantity', ...(seesCost ? ['Cost', 'Total'] : [])]}
        widths={seesCost ? '92px 92px 124px 104px' : '92px 92px'}
        placeholder="Search item..."
        notFound={(code) => `Product with barcode ${code} not found.`}
        hintOf={(line) => (
          <>
            {receiveHint(line)}{' '}
            <Text variant="xs" tone="warning">
              {doubtOn(line)}
            </Text>
          </>
        )}
        disabled={locked}
      />
      {unitsOf && (
        <UnitPicker
          line={lines.find(({ id }) => id === unitsOf)}
          onClose={() => setUnitsOf(undefined)}
          onChoose={(fields) => setLines(lines.map((line) => (line.id === unitsOf ? { ...line, ...fields } : line)))}
        />
      )}
    </PaperPage>
  );
}

interface UnitPickerProps {
  line: ReceiveLine | undefined;
  onChoose(fields: Partial<ReceiveLine>): void;
  onClose(): void;
}

function UnitPicker({ line, onChoose, onClose }: UnitPickerProps) {
  const seesCost = useSeesCost();
  const currency = useTillCurrency();
  function rowOf({ product, uomList, uomId }: ReceiveLine, unit: LineUnit) {
    const cost = product ? buyUnitCostCents(unit, uomList, product) : 0;
    return (
      <ListRow
        key={unit.uom_id}
        variant="inset"
        leading={<Icon name={unit.uom_id === uomId ? 'checkmark-circle' : 'ellipse-outline'} />}
        title={unitName(unit)}
        titleBadge={unit.is_default_buy && <StatusBadge label="Default buy" />}
        subtitle={factorOf(unit) === 1 ? 'Base unit' : `${factorOf(unit)} base units`}
        detail={seesCost && cost > 0 && `Unit price ${formatCurrency(cost, currency)}`}
        selected={unit.uom_id === uomId}
        onPress={() => {
          onChoose(product ? inBuyUnit(unit, uomList, product) : { uomId: unit.uom_id });
          onClose();
        }}
      />
    );
  }
  return (
    <Sheet visible flush title="Buy unit" subtitle={line?.product?.name} onClose={onClose}>
      {line?.uomList.map((unit) => rowOf(line, unit))}
      {!line?.uomList.length && (
        <EmptyState title={line ? 'No buy units configured for this product.' : 'No row selected.'} />
      )}
    </Sheet>
  );
}
