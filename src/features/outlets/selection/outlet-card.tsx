/*
 * Renders one store as a pressable card with its name, the user's job there and whether its data
 * is saved on this device. The local status comes from hooks keyed by the store id, and the badge
 * and the note both read it. The parent decides which card is current or busy.
 */
import { savedBadge, useIsArriving, useLocalStatus } from '#features/shared/use-local-status.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { jobLabel } from '#services/auth/permissions/jobs.ts';
import type { StoreChoice } from '#services/outlets/selection/store-choices.ts';
import { isSavedHere, type LocalStoreStatus } from '#services/sync/download/store/local-status.ts';
import { Avatar, Icon, Pressable, Spinner, StatusBadge, type Tone } from '#ui/index.ts';
import styles from './store-selection.module.css';

/**
 * A role outside this table gives undefined, so the badge gets no tone from here.
 */
const JOB_TONES: Record<string, Tone> = { owner: 'primary', agent: 'primary', manager: 'warning' };

/**
 * The download time is preferred to the generation time, and a saved store with neither still gets
 * a note.
 */
function statusNote(status: LocalStoreStatus, isArriving: boolean): string {
  if (!isSavedHere(status)) return isArriving ? 'It is being downloaded.' : 'Download snapshot to work offline.';
  const savedAt = status.metadata?.downloadedAt ?? status.metadata?.generatedAt;
  return savedAt ? `Downloaded ${formatStoreDateTime(savedAt)}` : 'Saved on this device.';
}

interface OutletCardProps {
  store: StoreChoice;
  current: boolean;
  busy: boolean;
  onPress(): void;
}

export function OutletCard({ store, current, busy, onPress }: OutletCardProps) {
  const status = useLocalStatus(store.id);
  const isArriving = useIsArriving(store.id);
  // Until the status is known the badge is left out and the note holds a no-break space, which
  // keeps a line of text in place. On the current store the note says so, and only the badge tells
  // what is saved.
  return (
    <Pressable className={styles.card} aria-label={`Open ${store.name}`} aria-current={current} onClick={onPress}>
      <Avatar name={store.name} seed={store.id} imageUrl={store.logoUrl} size={44} borderRadius={12} />
      <span className={styles.about}>
        <span className={styles.name}>{store.name}</span>
        {store.storeCode && <span className={styles.note}>Store code {store.storeCode}</span>}
        <span className={styles.chips}>
          <StatusBadge label={jobLabel(store.role)} tone={JOB_TONES[store.role]} />
          {status && <StatusBadge {...savedBadge(isSavedHere(status), isArriving)} />}
        </span>
        <span className={styles.note}>
          {current ? 'You are working here now.' : status ? statusNote(status, isArriving) : '\u00a0'}
        </span>
      </span>
      <span className={styles.end}>{busy ? <Spinner /> : <Icon name="chevron-forward" size={18} />}</span>
    </Pressable>
  );
}
