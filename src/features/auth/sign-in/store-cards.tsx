/*
 * Lists the stores a signed-in user can open and hands the tapped one to onEnter. The progress
 * message governs the whole list: while there is one, the cards are dimmed and have no press
 * handler, and logging out is disabled, so a second opening cannot be started over the first.
 */
import { savedBadge, useIsArriving, useLocalStatus } from '#features/shared/use-local-status.ts';
import { signOut } from '#features/shell/sign-out.ts';
import { dotted } from '#lib/values.ts';
import type { StoreMembershipSummary } from '#services/navigation/post-login.ts';
import { isSavedHere } from '#services/sync/download/store/local-status.ts';
import { ListRow, Stack, StatusBadge } from '#ui/index.ts';
import { OtherWay, StepHeading } from '../frame/auth-page.tsx';
import { StatusLine } from '../frame/status-line.tsx';
import { roleInWords } from '../wording.ts';

/**
 * A component of its own because hooks may not be called inside the map over the stores; this way
 * each card follows its own store. Without a local status there is no badge.
 */
function SavedBadge({ storeId }: { storeId: string }) {
  const status = useLocalStatus(storeId);
  const isArriving = useIsArriving(storeId);
  return status ? <StatusBadge {...savedBadge(isSavedHere(status), isArriving)} /> : null;
}

interface StoreCardsProps {
  stores: StoreMembershipSummary[];
  progress: string | null;
  onEnter(store: StoreMembershipSummary): void;
}

export function StoreCards({ stores, progress, onEnter }: StoreCardsProps) {
  const busy = progress !== null;
  return (
    <>
      <StepHeading title="Open your store">You are signed in. Tap the store to open it.</StepHeading>
      <Stack gap="sm" style={{ opacity: busy ? 0.7 : 1 }}>
        {stores.map((store) => (
          <ListRow
            key={store.id}
            variant="card"
            title={store.name}
            subtitle={dotted(roleInWords(store.role), store.storeCode && `Code: ${store.storeCode}`)}
            titleBadge={<SavedBadge storeId={store.id} />}
            showChevron
            onPress={busy ? undefined : () => onEnter(store)}
          />
        ))}
      </Stack>
      <StatusLine working={progress} />
      <OtherWay disabled={busy} onPress={signOut}>
        Log out
      </OtherWay>
    </>
  );
}
