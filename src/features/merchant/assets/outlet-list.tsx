/*
 * Shows a merchant's outlets as cards, where an owner can ask for an outlet to be closed or take
 * that request back. One query by merchant gives the cards, and every card then runs its own
 * closure query by outlet, whose answer settles both the status line and the wording of the
 * owner's button. That button only sets a mode, which opens the modal. Confirming there saves,
 * reloads the standing and then clears the mode, which closes the modal.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { errorMessage } from '#lib/values.ts';
import { outletClosureQuery } from '#services/merchant/assets/queries.ts';
import { type CloseAnswer, cancelCloseOutlet, requestCloseOutlet } from '#services/merchant/outlet-closure.ts';
import { outletCardsQuery } from '#services/merchant/outlet-config/queries.ts';
import { Button, Card, Grid, LoadState, Row, Stack, showSuccessToast, showWarningToast, useAction } from '#ui/index.ts';
import { RecordIdentity } from '../kit/index.ts';
import { CloseOutletModal } from './dialogs/confirmations.tsx';

interface OutletStandingProps {
  id: string;
  name: string;
  logoUrl?: string | null;
}

/**
 * Settings goes by the read permission for this outlet, while closing goes by the owner role alone
 * and waits until the standing has loaded.
 */
function OutletStanding({ id: storeId, name, logoUrl }: OutletStandingProps) {
  const { can, role } = usePermission(storeId);
  const standing = useCloudQuery(outletClosureQuery, { storeId });
  const closure = standing.data?.closure;
  // Undefined means that no modal is open. Otherwise it picks the modal's wording, the service
  // that is called and the toast.
  const [mode, setMode] = useState<'request' | 'cancel'>();

  // The reload is awaited before the mode is cleared, so the modal stays up until the reload has
  // settled. When the save fails, the mode is left as it was: the modal stays open and the owner
  // can try again.
  const answer = useAction(async (typed: CloseAnswer) => {
    try {
      await (mode === 'cancel' ? cancelCloseOutlet : requestCloseOutlet)(storeId, typed);
      await standing.reload();
      showSuccessToast(mode === 'cancel' ? `“${name}” stays open.` : `“${name}” is closing.`);
      setMode(undefined);
    } catch (error) {
      showWarningToast(errorMessage(error, 'Could not save'));
    }
  });

  // The order matters: data that has been loaded wins over a missing network or an error, so a
  // failed reload does not hide a standing that is still held. The closing date is formatted with
  // 'UTC' and left out when there is none.
  function line(): string {
    if (closure)
      return `Closing${closure.remove_by ? ` by ${formatStoreDate(closure.remove_by, 'UTC')}` : ''}: ${closure.reason ?? ''}`;
    if (standing.data) return 'Open';
    if (standing.needsNetwork) return 'Needs the network';
    return standing.error ? errorMessage(standing.error) : 'Loading…';
  }

  return (
    <Card>
      <Stack gap="lg" role="group" aria-label={name}>
        <RecordIdentity id={storeId} name={name} logoUrl={logoUrl} line={line()} />
        <Row wrap>
          {can('settings', 'read') && (
            <Button
              size="sm"
              variant="secondary"
              title="Settings"
              onPress={() => router.push({ pathname: '/merchant/merchant-hub/outlets', params: { storeId } })}
            />
          )}
          {standing.error && (
            <Button size="sm" variant="ghost" title="Try again" onPress={() => void standing.reload()} />
          )}
          {standing.data && role === 'owner' && (
            <Button
              size="sm"
              variant="ghost"
              title={closure ? 'Keep open' : 'Close outlet'}
              disabled={standing.needsNetwork}
              onPress={() => setMode(closure ? 'cancel' : 'request')}
            />
          )}
        </Row>
      </Stack>
      {mode && (
        <CloseOutletModal
          storeName={name}
          mode={mode}
          busy={answer.busy}
          onClose={() => setMode(undefined)}
          onConfirm={answer.run}
        />
      )}
    </Card>
  );
}

/** Which outlets are open, and which are closing. */
export function OutletList({ merchantId }: { merchantId: string }) {
  return (
    <LoadState shape="cards" of={useCloudQuery(outletCardsQuery, { merchantId })} empty="No outlets yet">
      {(rows) => (
        <Grid gap="lg" min={320}>
          {rows.map((outlet) => (
            <OutletStanding key={outlet.id} {...outlet} />
          ))}
        </Grid>
      )}
    </LoadState>
  );
}
