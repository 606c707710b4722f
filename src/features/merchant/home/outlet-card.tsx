/*
 * Shows one outlet as a pressable card with picture, code, saved state and audience. The saved
 * state follows the live local status where there is one. The opening id is shared by the whole
 * list, so pressing one card locks them all while only that one shows a spinner.
 */
import { savedBadge, useIsArriving, useLocalStatus } from '#features/shared/use-local-status.ts';
import { storeAudienceBadges } from '#lib/trade/people/store-targets.ts';
import type { HomeOutlet } from '#services/merchant/home.ts';
import { isSavedHere } from '#services/sync/download/store/local-status.ts';
import { Avatar, Icon, Pressable, Spinner, StatusBadge, Text } from '#ui/index.ts';
import { StoreCardMapThumbnail } from '../kit/index.ts';
import styles from './outlet-card.module.css';

/**
 * Shared by the map and the avatar, so the text keeps its place whichever is shown.
 */
const PICTURE_SIZE = 68;

interface OutletCardProps {
  outlet: HomeOutlet;
  lastOpened: boolean;
  /** The outlet that is being opened, if any. */
  openingId: string | null;
  onPress(): void;
}

export function OutletCard({ outlet, lastOpened, openingId, onPress }: OutletCardProps) {
  const { id, name, logoUrl, storeCode, target } = outlet;
  const status = useLocalStatus(id);
  // Until a local status is known, the flag that came with the outlet is used.
  const isSaved = status ? isSavedHere(status) : outlet.offlineAvailable;
  const saved = savedBadge(isSaved, useIsArriving(id));
  // The labels are sorted in descending order, so the spoken name does not depend on the order of
  // the badges: "Retail" and "Wholesale" would give "Wholesale and Retail".
  const audience = storeAudienceBadges(target)
    .map(({ label }) => label)
    .sort()
    .reverse()
    .join(' and ');
  // The map stands in only for an outlet that is saved and has no logo; otherwise the avatar is
  // used.
  return (
    <Pressable
      className={styles.outlet}
      aria-label={`Open outlet ${name}, ${audience}`}
      disabled={openingId !== null}
      onPress={onPress}
    >
      {isSaved && !logoUrl ? (
        <StoreCardMapThumbnail size={PICTURE_SIZE} />
      ) : (
        <Avatar name={name} seed={id} imageUrl={logoUrl} size={PICTURE_SIZE} borderRadius={16} />
      )}
      <span className={styles.lines}>
        <Text weight="semiBold" lines={2}>
          {name}
        </Text>
        <Text variant="sm" tone="muted">
          {storeCode?.trim() || '—'} · <Text tone={saved.tone}>{saved.label}</Text>
        </Text>
        {lastOpened && <StatusBadge label="Last opened" tone="primary" className={styles.last} />}
      </span>
      {openingId === id ? <Spinner /> : <Icon name="chevron-forward" size={18} />}
    </Pressable>
  );
}
