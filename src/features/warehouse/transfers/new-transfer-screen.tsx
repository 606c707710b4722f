/*
 * Provides the form that creates a transfer from a warehouse to a store's floor. The entries live
 * in a paper kept under a name for the outlet, while the warehouse's stock is read separately to
 * show what is available on each line. Saving stores a key in the paper first, then sends the
 * transfer; success clears the paper and mounts a fresh form, and failure leaves the entries in
 * place for another try.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { showSaveFailure } from '#features/inventory/show-save-failure.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { newSyncUuid } from '#lib/ids.ts';
import { unitNameFor } from '#lib/quantity.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { getWarehouseStockByLocation } from '#services/inventory/location-stock.ts';
import { factorOf, lineQtyError, unitOfLine } from '#services/warehouse/form-lines.ts';
import {
  nextUnitId,
  saveNewTransfer,
  type TransferLine,
  transferHint,
  transferLineOf,
} from '#services/warehouse/new-transfer.ts';
import { businessOutletsQuery } from '#services/warehouse/queries.ts';
import { Button, Grid, Icon, Pressable, SearchableSelect, showInfo, Text, TextField, useAction } from '#ui/index.ts';
import { LineQuantity, Named } from '../lines/line-input.tsx';
import styles from '../lines/lines.module.css';
import { LinesEditor } from '../lines/lines-editor.tsx';
import { PaperPage } from '../lines/paper-page.tsx';
import { usePaper } from '../lines/use-paper.ts';
import { useOutletProducts } from '../use-outlet-products.ts';

/**
 * A line before a product is chosen. A null quantity means not yet entered, which the error
 * display tells apart from a wrong entry.
 */
const BLANK = { product: null, qty: null, uomId: '', uomList: [] };

interface NewTransfer {
  /** The outlet's own floor, until another is chosen. */
  destinationStoreId?: string | null;
  notes: string;
  warehouseId?: string;
  lines: TransferLine[];
  /** From the first try on. */
  key?: string;
}

const BLANK_TRANSFER: NewTransfer = { notes: '', lines: [] };

/** Each transfer has a form of its own. */
export function NewTransferScreen() {
  // The number is part of the form's React key, so raising it discards the old form with its local
  // state, such as the mark that saving was tried. A change of outlet does the same.
  const [paper, setPaper] = useState(0);
  const storeId = useScopeOutletId() ?? '';
  return <TransferForm key={`${storeId}:${paper}`} storeId={storeId} onDone={() => setPaper(paper + 1)} />;
}

function TransferForm({ storeId, onDone }: { storeId: string; onDone(): void }) {
  const { guard } = usePermission();
  const goBack = useSafeBackHandler('/warehouse/transfers');
  const stores = useCloudQuery(businessOutletsQuery, { storeId });
  const products = useOutletProducts();
  const form = usePaper<TransferLine, NewTransfer>(`new-transfer:${storeId}`, BLANK_TRANSFER);
  const { paper, change: changePaper, setLines, warehouse, options, choose } = form;
  // The default applies to undefined alone. A destination that was cleared is null and stays null,
  // instead of jumping back to this outlet.
  const { destinationStoreId = storeId || null, notes, lines } = paper;
  const sourceId = warehouse?.id ?? null;
  // Read again when the source warehouse changes, since the quantities belong to that one
  // location.
  const stock = useLocalQuery((db) => getWarehouseStockByLocation(sourceId ?? '', db), [sourceId]);
  // Set by the first attempt to save. From then on, untouched quantities show their errors too.
  const [tried, setTried] = useState(false);
  // Gives 0 without a product, while the stock is still loading, and for a product that the
  // warehouse has no entry for.
  const haveOf = ({ product }: TransferLine) => (product && stock.data?.get(product.id)) || 0;

  // The paper is cleared before the form is mounted again, because the new form uses the same
  // paper name and would otherwise find the old entries.
  function startAnew(): void {
    form.clear();
    onDone();
  }

  const create = useAction(async () => {
    if (!guard('warehouse', 'transfer_out')) return;
    setTried(true);
    // A new key is made only if the paper has none. It is written back before the request, so a
    // second try after a failure, perhaps one where just the answer was lost, sends the same key
    // as the first.
    const { key = newSyncUuid() } = paper;
    changePaper({ key });
    try {
      // The lines go out as entered, without a check here; whatever this call throws ends up in
      // the failure message below.
      await saveNewTransfer({ storeId, sourceId, destinationStoreId, notes, lines }, key);
    } catch (error) {
      // Returning here skips the clearing, so the user keeps the lines and can try again.
      return showSaveFailure(error, 'Failed to create transfer');
    }
    const destination = stores.data?.find(({ id }) => id === destinationStoreId)?.name || 'Store';
    startAnew();
    // The way back is handed to the message and not called here, so it is the message that decides
    // when to leave the form.
    showInfo('Success', `Transfer created: ${warehouse?.name || 'Warehouse'} → ${destination} · Retail Floor`, goBack);
  });

  // Draws the stock and quantity cells of one line. Changes go out as partial fields, so swapping
  // the unit leaves the entered quantity as it is.
  function cells(line: TransferLine, change: (fields: Partial<TransferLine>) => void, row: number) {
    const unit = unitOfLine(line);
    // A swap needs at least two units. With fewer, the stock cell is disabled and its unit is
    // shown muted without the icon.
    const [factor, canSwap] = [factorOf(unit), line.uomList.length > 1];
    // Stock is counted in base units and shown in whole units of the line: 29 in stock with a
    // factor of 12 shows 2, as a part of a package cannot be picked in that unit. The quantity
    // error stays hidden while the field is untouched and no save was tried.
    return (
      <>
        <Named name="Stock">
          <Pressable
            className={styles.cell}
            disabled={!canSwap}
            aria-description="Changes the unit"
            onPress={() => change({ uomId: nextUnitId(line) })}
          >
            <Text numeric weight="semiBold">
              {Math.floor(haveOf(line) / factor)}
            </Text>
            {unit && (
              <Text variant="sm" tone={canSwap ? 'primary' : 'muted'}>
                {unitName(unit)}
                {factor > 1 && ` (×${factor})`} {canSwap && <Icon name="swap-horizontal-outline" size={14} />}
              </Text>
            )}
          </Pressable>
        </Named>
        <Named name={unit ? unitNameFor(2, unitName(unit)) : 'Quantity'}>
          <LineQuantity
            label={`Quantity row ${row}`}
            line={line}
            error={tried || line.qty !== null ? lineQtyError(line) : null}
            onChange={(qty) => change({ qty })}
          />
        </Named>
      </>
    );
  }

  // While saving runs, the page is locked and the lines and Discard are disabled, so that the
  // entries cannot change under the request. Discard appears once there is a line, and asks before
  // it clears. A new line gets undefined for stock that is not known, whereas the hint works with
  // 0.
  return (
    <PaperPage
      subtitle="Warehouse to retail floor"
      onBack={goBack}
      reads={[stores, products]}
      failure="Failed to load initial data"
      offlineText="Connect to create a transfer."
      purpose="use transfers"
      locked={create.busy}
      footer={
        <>
          {lines.length > 0 && (
            <Button
              size="lg"
              variant="secondary"
              title="Discard"
              disabled={create.busy}
              onPress={async () => (await form.mayDiscard('Discard this transfer?')) && startAnew()}
            />
          )}
          <Button size="lg" title="Create transfer" needsNetwork loading={create.busy} onPress={create.run} />
        </>
      }
    >
      <Text as="p" tone="muted">
        Stock leaves the warehouse when the transfer is shipped, and reaches the floor when it is received.
      </Text>
      <Grid min={280} align="start">
        <SearchableSelect label="From warehouse" options={options} value={sourceId} onChange={choose} />
        <SearchableSelect
          label="To store"
          options={(stores.data ?? []).map(({ id, name }) => ({
            id,
            label: name,
            meta: `${id === storeId ? 'This branch · ' : ''}Retail Floor`,
          }))}
          value={destinationStoreId}
          onChange={(destinationStoreId) => changePaper({ destinationStoreId })}
        />
      </Grid>
      <LinesEditor<TransferLine>
        lines={lines}
        setLines={setLines}
        cells={cells}
        products={products.data ?? []}
        blank={BLANK}
        lineOf={(product) => transferLineOf(product, stock.data?.get(product.id))}
        captions={['Product', 'Stock', 'Quantity']}
        widths="160px 124px"
        placeholder="Select Product..."
        notFound={(code) => `No product found for barcode: ${code}`}
        hintOf={(line) => transferHint(line, haveOf(line))}
        disabled={create.busy}
      />
      <TextField label="Notes" placeholder="Optional" value={notes} onChange={(notes) => changePaper({ notes })} />
    </PaperPage>
  );
}
