/*
 * Frames the screens of the sourcing desk and holds them back until the device is known to be
 * online. The connection state starts from the cached status and is then settled by a fresh check
 * and by later network changes. The cart button reads its figures from the desk context, so it has
 * to be rendered under that provider.
 */
import { useEffect, useState } from 'react';
import { getCachedNetworkStatus, isOnline, subscribeToNetworkStatus } from '#platform/network.ts';
import { formatGhs } from '#services/merchant/sourcing/sample-data.ts';
import { FilterChip, Obstacle, type PageProps, Row, Spinner, Text, useResponsive } from '#ui/index.ts';
import { MerchantPage } from '../kit/merchant-page.tsx';
import { useSourcingMock } from './sourcing-provider.tsx';

function useSourcingOnline() {
  // A cached "online" is believed at once, while a cached "offline" counts as still checking, so
  // the offline message waits for the fresh answer.
  const [state, setState] = useState(() => {
    const online = getCachedNetworkStatus().isOnline;
    return { online, checking: !online };
  });
  useEffect(() => {
    let isMounted = true;
    const answer = (online: boolean) => isMounted && setState({ online, checking: false });
    // A check that fails counts as offline, which also ends the checking state instead of leaving
    // the spinner up.
    isOnline().then(answer, () => answer(false));
    const unsubscribe = subscribeToNetworkStatus((status) => answer(status.isOnline));
    return () => {
      isMounted = false;
      unsubscribe();
    };
  }, []);
  return state;
}

const SourcingOfflineGate = ({ checking }: { checking: boolean }) => (
  <div role="status" style={{ maxWidth: 420, marginInline: 'auto' }}>
    {checking ? (
      <Row padding="lg">
        <Spinner />
        <Text tone="muted">Checking connection…</Text>
      </Row>
    ) : (
      <Obstacle
        icon="cloud-offline-outline"
        title="Sourcing needs the internet"
        reason="This is an online-only desk — browse, compare, and order against live B2B sellers. Nothing here is synced for offline use."
      />
    )}
  </div>
);

/** A page of the desk, which shows nothing of itself while offline. */
export function SourcingPage(page: PageProps) {
  const { online, checking } = useSourcingOnline();
  const { isMobile } = useResponsive();
  if (online && !isMobile) return <MerchantPage {...page} />;
  if (online) {
    // A phone's header has no room for the cart beside a seller's name.
    const { subtitle, actions, children, ...heading } = page;
    return (
      <MerchantPage {...heading}>
        <Text as="p" variant="sm" tone="muted">
          {subtitle}
        </Text>
        {actions && <Row>{actions}</Row>}
        {children}
      </MerchantPage>
    );
  }
  // The page's own props are dropped here, so its children unmount when the connection goes and
  // start with new local state when it returns.
  return (
    <MerchantPage>
      <SourcingOfflineGate checking={checking} />
    </MerchantPage>
  );
}

export function CartChip({ onPress }: { onPress(): void }) {
  const { lineCount, cartTotalGhs } = useSourcingMock();
  const label = `${lineCount} · ${formatGhs(cartTotalGhs)}`;
  return <FilterChip icon="cart-outline" label={label} aria-label={`Cart, ${label}`} onPress={onPress} />;
}
