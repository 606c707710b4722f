/*
 * Puts together the stock transfer form: a source and a destination, the lines to move, and a
 * footer that dispatches them. The transfer hook owns the ends, the lines, the refusal and the
 * saving; this screen derives the permission, the total and the balance previews from them on each
 * render. Edits in a line card flow back through setLines, and both ends are set together through
 * setEnds. Without permission the form stays visible but closed.
 */
import { useMemo } from 'react';
import { addWarehouse } from '#features/warehouse/create-links.ts';
import { counted } from '#lib/quantity.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { qtyAt } from '#services/bayloft/model.ts';
import {
  ALREADY_TRANSFERRED_REASON,
  mayTransfer,
  TRANSFER_DENIED_REASON,
  TRANSFER_OFFLINE_REASON,
} from '#services/bayloft/save-transfer.ts';
import {
  previewTransferBalances,
  transferBaseUnitsTotal,
  transferMovingQty,
  transferRouteLabel,
  withoutPlace,
} from '#services/bayloft/transfer-lines.ts';
import {
  Button,
  FORM_SCREEN_DEFAULT_MAX_WIDTH,
  Icon,
  IconButton,
  OfflineNotice,
  SearchableSelect,
  Stack,
  StatusBadge,
  Text,
  useResponsive,
} from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftBanner, BayloftScreen } from '../kit/bayloft-screen.tsx';
import { PrimaryButton } from '../kit/controls.tsx';
import { LineSheet, RefusalNote } from '../kit/line-sheet.tsx';
import { placeOptions, productOptions } from '../kit/options.ts';
import styles from './transfer.module.css';
import { TransferLineCard } from './transfer-line-card.tsx';
import { useTransfer } from './use-transfer.ts';

/**
 * Spread into both pickers so that source and destination look and search alike.
 */
const PLACE_PICKER = { labelAt: 'inside', searchPlaceholder: 'Search warehouse' } as const;

/**
 * Picks only the fields it needs from the hook's result, so its props follow the hook's types
 * without being declared again.
 */
function RouteFields({ from, to, setEnds }: Pick<ReturnType<typeof useTransfer>, 'from' | 'to' | 'setEnds'>) {
  const { locations } = useBayloft();
  // Source and destination must differ, and each picker sees to it in its own way. The source
  // offers all places: with A to B, picking B as source gives B to A, while picking C gives C to
  // B. If no source was set, picking the destination as source leaves the destination empty. The
  // destination list simply omits the source. Swapping waits until both ends are known.
  return (
    <div className={styles.route}>
      <Text tone="warning">
        <Icon name="remove-circle" />
      </Text>
      <SearchableSelect
        {...PLACE_PICKER}
        label="Source Location"
        placeholder="Select source"
        options={placeOptions(locations)}
        value={from?.id ?? null}
        onChange={(fromId) => setEnds({ fromId, toId: fromId === to?.id ? from?.id : to?.id })}
      />
      <IconButton
        icon="arrow-down"
        variant="framed"
        label="Swap source and destination"
        className={styles.swap}
        disabled={!from || !to}
        onPress={() => setEnds({ fromId: to?.id, toId: from?.id })}
      />
      <Text tone="primary">
        <Icon name="add-circle" />
      </Text>
      <SearchableSelect
        {...PLACE_PICKER}
        label="Destination Location"
        placeholder="Select destination"
        options={placeOptions(withoutPlace(locations, from?.id ?? ''))}
        value={to?.id ?? null}
        onChange={(toId) => setEnds({ fromId: from?.id, toId })}
      />
    </div>
  );
}

export function TransferScreen() {
  const { products, balances, locations, can } = useBayloft();
  const { isOnline } = useNetworkStatus();
  const { isMobile } = useResponsive();
  const transfer = useTransfer();
  const { from, to, lines, setLines, refusal, save } = transfer;
  // Depends on the id of the source, not on the place object, so a new object for the same place
  // does not rebuild the options.
  const catalog = useMemo(() => productOptions(products, balances, from?.id), [products, balances, from?.id]);
  // Judged with both ends, so changing the route can change the answer. A refusal disables
  // dispatch, closes the line sheet and shows the reason instead of the offline notice.
  const allowed = mayTransfer(can, [from, to]);
  const units = transferBaseUnitsTotal(lines, products);

  // Moving is taken from all lines, not only the one being drawn. If the source holds 10 and two
  // lines of the same product move 4 and 8, both cards are previewed against 12, so the shortage
  // shows although each line would fit alone.
  const previewOf = (productId: string) =>
    previewTransferBalances({
      fromCurrent: qtyAt(balances, productId, from?.id ?? ''),
      toCurrent: qtyAt(balances, productId, to?.id ?? ''),
      moving: transferMovingQty(productId, lines, products),
    });

  // The line count skips lines without a product: 3 lines with one still blank show as 2. A fresh
  // start is offered only when the refusal says this transfer was already made. The warning about
  // places appears when fewer than two are known, and only while online and permitted. Lines are
  // replaced and removed by key, not by position, and through updater functions, so an edit works
  // on the latest lines even if another edit came just before it.
  return (
    <BayloftScreen
      subtitle={transferRouteLabel(from?.name, to?.name)}
      maxWidth={FORM_SCREEN_DEFAULT_MAX_WIDTH}
      headerActionsEnd={isMobile ? undefined : <StatusBadge label="NEW-TRF" />}
      footer={
        <>
          <RefusalNote
            reason={refusal}
            onDismiss={() => transfer.setRefusal(null)}
            action={
              refusal === ALREADY_TRANSFERRED_REASON && (
                <Button size="sm" variant="secondary" title="New transfer" onPress={transfer.startAnew} />
              )
            }
          />
          <Stack gap={0}>
            <Text as="output" variant="lg" weight="bold" numeric>
              {counted(units, 'unit')}
            </Text>
            <Text variant="sm" tone="muted">
              Lines {lines.filter(({ productId }) => productId).length}
            </Text>
          </Stack>
          <PrimaryButton
            label="Dispatch Stock Transfer"
            needsNetwork
            disabled={!allowed}
            loading={save.busy}
            onPress={save.run}
          />
        </>
      }
    >
      {!allowed && <BayloftBanner message={TRANSFER_DENIED_REASON} />}
      {allowed && <OfflineNotice>{TRANSFER_OFFLINE_REASON}</OfflineNotice>}
      {allowed && isOnline && locations.length < 2 && (
        <BayloftBanner
          message="This outlet has no warehouse or Van Inventory to transfer with."
          action={
            can('warehouse', 'create') && (
              <Button size="sm" variant="secondary" title="Create warehouse" onPress={addWarehouse} />
            )
          }
        />
      )}
      <LineSheet
        heading="Transfer Line Items"
        columns={['Product', 'Quantity to Transfer', 'On hand']}
        busy={save.busy}
        closed={!allowed}
        onAdd={transfer.add}
        header={<RouteFields {...transfer} />}
      >
        {lines.map((line, index) => (
          <TransferLineCard
            key={line.key}
            line={line}
            index={index}
            catalog={catalog}
            preview={previewOf(line.productId)}
            onChange={(next) => setLines((lines) => lines.map((each) => (each.key === line.key ? next : each)))}
            onRemove={() => setLines((lines) => lines.filter(({ key }) => key !== line.key))}
          />
        ))}
      </LineSheet>
    </BayloftScreen>
  );
}
