/*
 * Shows the form on which a supplier's delivery is entered, saved and posted. The outer component
 * only decides when a new form is mounted; the inner one draws what `useDelivery` holds and sends
 * each edit back to it. Supplier, reference and date go through `change`, the warehouse through
 * `choose` and the rows through `setLines`. Once the entry is saved but its posting is
 * unconfirmed, the fields are locked and the same main button posts it again.
 */
import { useState } from 'react';
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatAmount } from '#lib/money.ts';
import { unitNameFor } from '#lib/quantity.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { sumBy } from '#lib/values.ts';
import { factorOf, lineQtyError, unitOfLine } from '#services/warehouse/form-lines.ts';
import { outletSuppliersQuery } from '#services/warehouse/queries.ts';
import {
  lineCostError,
  lineTotalCents,
  type ReceiveLine,
  receiveHint,
  receiveLineOf,
} from '#services/warehouse/receive-entry.ts';
import {
  Banner,
  Button,
  cx,
  DatePickerField,
  Grid,
  Icon,
  Pressable,
  Row,
  SearchableSelect,
  Text,
  TextField,
  Total,
} from '#ui/index.ts';
import { addSupplier } from '../create-links.ts';
import { LineCost, LineQuantity, Named } from '../lines/line-input.tsx';
import styles from '../lines/lines.module.css';
import { LinesEditor } from '../lines/lines-editor.tsx';
import { PaperPage } from '../lines/paper-page.tsx';
import { NewSupplierLink } from '../new-supplier-link.tsx';
import { useOutletProducts } from '../use-outlet-products.ts';
import { UnitPicker } from './unit-picker.tsx';
import { LIST, useDelivery } from './use-delivery.ts';

/**
 * A row before its product is picked. Null in `qty` means that nothing was typed yet: `cells`
 * holds back the quantity error while it is null and no save was tried.
 */
const BLANK = { product: null, qty: null, cost: null, uomId: '', uomList: [] };

/** Each delivery has a form of its own. */
export function ConsignmentFormScreen() {
  // Goes up by one when a delivery is done with, whether it was saved, discarded or left waiting
  // for a new entry.
  const [paper, setPaper] = useState(0);
  const storeId = useScopeOutletId() ?? undefined;
  // A new key makes React drop the old form with its local state, such as `tried` and the open
  // unit picker. For an outlet `A` the key is `A:0` at first and `A:1` after one delivery. The
  // outlet is part of it because `useDelivery` keeps a separate paper for each.
  return <ConsignmentForm key={`${storeId}:${paper}`} storeId={storeId} onDone={() => setPaper(paper + 1)} />;
}

function ConsignmentForm({ storeId, onDone }: { storeId?: string; onDone(): void }) {
  const goBack = useSafeBackHandler(LIST);
  const suppliers = useCloudQuery(outletSuppliersQuery, { storeId: storeId ?? '' });
  const products = useOutletProducts();
  // `onDone` is called by `startAnew`, after the kept paper was cleared, so the form mounted next
  // starts from a blank one.
  const delivery = useDelivery(storeId, onDone);
  const { entered, tried, seesCost, currency, doubtOn, save, correct, startAnew, isWaiting, locked } = delivery;
  // `change` gets another name here because `cells` takes a `change` of its own, which edits one
  // line and not the whole paper.
  const { change: changePaper, setLines, options, choose, mayDiscard } = delivery;
  const { supplierId, destinationId, reference, expectedDate, lines } = entered;
  // The id of the line whose unit is being picked, undefined while the picker is closed. Holding
  // the id and not the line lets the picker look up the current line at each render, and gives it
  // undefined if that line is gone.
  const [unitsOf, setUnitsOf] = useState<string>();

  // Draws the cells that follow the item, in the order of `captions` and `widths` below, so the
  // three must change together: without costs there are two cells for `92px 92px`, with costs
  // four. A quantity error shows once something is typed or a save was tried, a cost error only
  // after a try, and a row without a product shows neither.
  function cells(line: ReceiveLine, change: (fields: Partial<ReceiveLine>) => void, row: number) {
    const { product, qty, cost, uomList } = line;
    // Where the line has no unit, the button that opens the picker is disabled and the headings
    // fall back to `Quantity` and `Cost`.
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

  // `Change it` withdraws the saved entry, while `New entry` leaves it in the list and clears only
  // the form. `Discard` is hidden while the entry waits, since clearing the form would not remove
  // what is saved. The total skips rows without a product: lines of 1200 and 800 cents and an
  // empty row give 2000.
  return (
    <PaperPage
      subtitle="From a supplier into a warehouse"
      onBack={goBack}
      reads={[suppliers, products]}
      failure="Failed to load suppliers or products"
      offlineText="Connect to receive stock."
      purpose="receive stock"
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
              onPress={async () => (await mayDiscard('Discard this delivery?')) && startAnew()}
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
