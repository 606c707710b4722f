/*
 * Turns off an outlet's products in a reset, lists the earlier resets and undoes them. A reset
 * passes from the action sheet, where the mode is chosen, to a confirmation sheet whose contents
 * live in the request state, and from there to the write. Reset and undo run through one shared
 * action, so while either is under way the buttons for both are blocked. After success each
 * refreshes the same four queries, which also updates the list of resets.
 */
import { useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { errorMessage } from '#lib/values.ts';
import {
  type ProductResetMode,
  runOutletProductReset,
  undoOutletProductReset,
} from '#services/cloud/business/outlet-assets.ts';
import {
  outletNameConfirmed,
  productCountLabel,
  resetDoneMessage,
  resetModeLabel,
  sharingOutletsLine,
  undoneMessage,
  undoQuestion,
} from '#services/merchant/outlet-config/product-reset.ts';
import {
  catalogCountsQuery,
  type OutletKey,
  outletConfigQuery,
  outletListingsQuery,
  productResetsQuery,
} from '#services/merchant/outlet-config/queries.ts';
import {
  Button,
  confirm,
  ListRow,
  LoadState,
  Row,
  Sheet,
  Stack,
  showActionSheet,
  showErrorToast,
  showInfo,
  showSuccessToast,
  TextField,
  useAction,
} from '#ui/index.ts';
import { Hint, SettingsCard } from '../pieces.tsx';

const ABOUT =
  'Products are only turned off at this outlet (archived, history kept). Nothing is deleted, and other outlets are not changed.';

/**
 * Shared by reset and undo, so both bring the outlet's settings, its listings, the catalog counts
 * and the reset history up to date.
 */
const refresh = () => refreshQueries(outletConfigQuery, outletListingsQuery, catalogCountsQuery, productResetsQuery);

interface ResetProps {
  outlet: OutletKey;
  outletName: string;
  /** The other outlets on its catalog, where they are known. */
  sharedWith: string[] | undefined;
  /**
   * True while the outlet's form has unsaved changes; no reset can be started then.
   */
  dirty: boolean;
}

/**
 * What the confirmation sheet has collected so far. A null request means that the sheet is closed.
 */
interface Request {
  mode: ProductResetMode;
  typedName: string;
  catalogName: string;
}

export function OutletProductResetSection({ outlet, outletName, sharedWith, dirty }: ResetProps) {
  const { merchantId, storeId } = outlet;
  const history = useCloudQuery(productResetsQuery, outlet);
  const [request, setRequest] = useState<Request | null>(null);
  // The caller passes the text to fall back on along with the work. A rejection becomes a toast
  // here, which is why the callers below have no catch of their own.
  const { run, busy } = useAction((work: () => Promise<void>, failure: string) =>
    work().catch((error) => showErrorToast(errorMessage(error, failure))),
  );

  const undo = (resetId: string) =>
    run(async () => {
      const { restored_count, skipped_count } = await undoOutletProductReset(merchantId, storeId, resetId);
      showSuccessToast(undoneMessage(restored_count, skipped_count));
      await refresh();
    }, 'Could not undo the reset.');

  const reset = ({ mode, typedName, catalogName }: Request) =>
    run(async () => {
      // Undefined in the other mode, so that no catalog name is sent. In this mode “ Spring ” goes
      // out as “Spring”, while the typed outlet name is sent exactly as entered.
      const new_catalog_name = mode === 'new_catalog' ? catalogName.trim() : undefined;
      const done = await runOutletProductReset(merchantId, storeId, {
        mode,
        confirm_name: typedName,
        new_catalog_name,
      });
      // Reached only after the write has succeeded. If it fails, the sheet stays open with
      // everything that was typed.
      setRequest(null);
      await refresh();
      // Opens after the refresh has finished. Its Undo calls undo directly with the id of the
      // reset just made, without the question that the rows of the history ask first.
      showActionSheet('Products reset', resetDoneMessage(done), [
        { text: 'Undo', look: 'cancel', onPress: () => void undo(done.reset_id) },
        { text: 'Done', style: 'cancel', look: 'default' },
      ]);
    }, 'Could not reset products.');

  function start() {
    // A finished reset reads the outlet's settings again, so it is not started over a draft that
    // still differs from them.
    if (dirty) {
      return showInfo(
        'Save your changes first',
        'This outlet has unsaved changes. Save or discard them, then reset products.',
      );
    }
    // Both choices begin with empty fields, so a name typed for an earlier, abandoned request
    // never counts as confirmation for the next.
    const modes = (['unlist_all', 'new_catalog'] as const).map((mode) => ({
      text: resetModeLabel(mode),
      onPress: () => setRequest({ mode, typedName: '', catalogName: '' }),
    }));
    showActionSheet('Reset products', ABOUT, [...modes, { text: 'Cancel', style: 'cancel' }]);
  }

  // The mode and the count only word the question; the undo itself needs just the id.
  async function askToUndo(id: string, mode: ProductResetMode, count: number) {
    if (await confirm('Undo this reset?', undoQuestion(mode, count), { confirmText: 'Undo reset' })) await undo(id);
  }

  // The outlet name must be confirmed in both modes, the catalog name only for new_catalog, where
  // blanks alone do not count. An untouched new_catalog request is not ready, and neither is one
  // with the right outlet name and “  ” as catalog. The value disables the button and is tested
  // again on submit, which covers a form sent by other means than the button.
  const isReady =
    request !== null &&
    outletNameConfirmed(request.typedName, outletName) &&
    (request.mode === 'unlist_all' || request.catalogName.trim() !== '');
  return (
    <SettingsCard title="Start over" hint={ABOUT}>
      {sharedWith && <Hint>{sharingOutletsLine(sharedWith)}</Hint>}
      <Row>
        <Button variant="dangerSoft" title="Reset products" needsNetwork disabled={busy} onPress={start} />
      </Row>
      <LoadState of={history} skeleton={false}>
        {(resets) =>
          resets.map(({ id, mode, unlisted_count, created_at }) => (
            <ListRow
              key={id}
              title={`${productCountLabel(unlisted_count)} turned off`}
              subtitle={formatStoreDateTime(created_at)}
              trailing={
                <Button
                  size="sm"
                  variant="ghost"
                  title="Undo"
                  needsNetwork
                  disabled={busy}
                  onPress={() => askToUndo(id, mode, unlisted_count)}
                />
              }
            />
          ))
        }
      </LoadState>
      {request && (
        <Sheet
          visible
          busy={busy}
          title="Reset products"
          subtitle={resetModeLabel(request.mode)}
          onClose={() => setRequest(null)}
          onSubmit={() => isReady && void reset(request)}
          footer={
            <Button
              type="submit"
              variant="danger"
              title="Reset products"
              needsNetwork
              disabled={!isReady}
              loading={busy}
            />
          }
        >
          <Stack gap="lg">
            <TextField
              autoFocus
              label={`Type “${outletName}” to confirm`}
              autoComplete="off"
              value={request.typedName}
              onChange={(typedName) => setRequest({ ...request, typedName })}
            />
            {request.mode === 'new_catalog' && (
              <TextField
                label="New catalog name"
                value={request.catalogName}
                onChange={(catalogName) => setRequest({ ...request, catalogName })}
              />
            )}
          </Stack>
        </Sheet>
      )}
    </SettingsCard>
  );
}
