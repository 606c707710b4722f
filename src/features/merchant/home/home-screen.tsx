/*
 * Start page of a merchant: loads the businesses and outlets, lets the user switch business, opens
 * an outlet or starts a new one. The business in the address decides what load() reads, so
 * switching only changes the address and the effect does the rest. Loading and opening share one
 * error banner and one progress line. Each load aborts the one before it, so a late answer for a
 * business already left cannot replace the newer one.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { PriceCorrectionNotice } from '#features/catalog/price-correction-notice.tsx';
import { InvitationsPrompt } from '#features/outlets/invitations/invitations-prompt.tsx';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { errorMessage } from '#lib/values.ts';
import { canSeePriceReview } from '#services/catalog/price-review.ts';
import type { HomeOutlet } from '#services/merchant/home.ts';
import {
  loadMerchantHome,
  type MerchantHome,
  openOutletFromHome,
  startOutletCreation,
} from '#services/merchant/home-actions.ts';
import { entityTypeLabel, kycStatusLabel, kycStatusTone, merchantIdentityLabel } from '#services/merchant/identity.ts';
import { isMerchantHomeRole } from '#services/navigation/paths.ts';
import {
  Banner,
  Button,
  Card,
  EmptyState,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  PageHeaderActions,
  Placeholder,
  Section,
  Text,
  useAction,
  WORDS_TO_COME,
} from '#ui/index.ts';
import { MerchantOutletPickerChips, MerchantPage, StorefrontHeroIllustration } from '../kit/index.ts';
import { MerchantStoreChannelPrompt } from './channel-prompt.tsx';
import { OutletCard } from './outlet-card.tsx';

/**
 * Replaces the address instead of pushing, so switching business adds no step to the back history.
 */
const showBusiness = (merchantId: string) => router.replace({ pathname: '/merchant', params: { merchantId } });

/**
 * A status with the success tone shows its label alone. Any other is put in a phrase, so a label
 * "Pending" would read "Verification pending".
 */
const verificationOf = (status?: string | null): string =>
  kycStatusTone(status) === 'success' ? kycStatusLabel(status) : `Verification ${kycStatusLabel(status).toLowerCase()}`;

export function MerchantHomeScreen() {
  const { merchantId, focus } = useRouteParams();
  // Undefined until the first load succeeds. It is not cleared before a reload, so the old content
  // stays in view meanwhile.
  const [home, setHome] = useState<MerchantHome>();
  // Progress words, written by both load() and open and shown only while one of them has something
  // to wait for.
  const [message, setMessage] = useState('');
  const [error, setError] = useState<string | null>(null);
  const [openingId, setOpeningId] = useState<string | null>(null);
  // The controller of the latest load. A ref, because replacing it must not cause a render.
  const visit = useRef<AbortController>(undefined);

  const load = useCallback(async () => {
    visit.current?.abort();
    visit.current = new AbortController();
    // Taken out here because visit.current may belong to a later load by the time the answer
    // comes; this load must test its own signal.
    const { signal } = visit.current;
    setError(null);
    try {
      const loaded = await loadMerchantHome({ merchantId, signal, say: setMessage });
      // An empty result or an aborted load leaves the state as it is. The failure branch tests the
      // signal too, so an abort does not show as an error.
      if (!loaded || signal.aborted) return;
      setHome(loaded);
      // The menu follows the address too, which must not go on naming a business that is not the user's.
      if (merchantId && loaded.merchant && loaded.merchant.id !== merchantId) showBusiness(loaded.merchant.id);
    } catch (failure) {
      if (!signal.aborted) setError(errorMessage(failure));
    }
  }, [merchantId]);

  // load is rebuilt when merchantId changes, so this runs on mount and for each new business. The
  // cleanup aborts what is still under way, also when the screen closes.
  useEffect(() => {
    void load();
    return () => visit.current?.abort();
  }, [load]);

  // The result of openOutletFromHome goes straight into the error state, so null clears the banner
  // and text fills it. While openingId is set, no card can be pressed.
  const open = useAction(async (outlet: HomeOutlet) => {
    setError(null);
    setOpeningId(outlet.id);
    setError(await openOutletFromHome(outlet, setMessage));
    setOpeningId(null);
  });
  // Null stands for no business yet, as with a user who has none loaded.
  const create = useAction(() => startOutletCreation(home?.merchant?.id ?? null));

  const merchant = home?.merchant;
  // To whoever only works there, both would be refused.
  const isOwn = home?.outlets.length === 0 || home?.outlets.some(({ role }) => isMerchantHomeRole(role));
  // With no outlets at all the user counts as owner, so that a first one can be added. Otherwise a
  // single outlet with a home role is enough. The profile action needs a business as well, and
  // adding is disabled while an outlet is being opened.
  const actions = home && isOwn && (
    <PageHeaderActions
      actions={[
        ...(merchant
          ? [
              {
                key: 'profile',
                label: 'Business profile',
                icon: 'business-outline' as const,
                onPress: () => router.push('/merchant/profile'),
              },
            ]
          : []),
        {
          key: 'create',
          label: 'Add outlet',
          icon: 'add',
          needsNetwork: true,
          loading: create.busy,
          disabled: open.busy,
          onPress: () => void create.run(),
        },
      ]}
    />
  );

  // The error and the loaded home are independent: after a failed reload the banner stands above
  // the old content, and the placeholder shows only before there is either. The progress line
  // shows while an outlet opens or during the first load, not during a later refresh. The price
  // notice is keyed by the business id, so switching business mounts it anew and carries over none
  // of its state.
  return (
    <MerchantPage
      title={merchantIdentityLabel(merchant) ?? 'Control Centre'}
      subtitle={
        merchant ? `${entityTypeLabel(merchant.entity_type)} · ${verificationOf(merchant.kyc_status)}` : WORDS_TO_COME
      }
      keepSubtitle
      actions={actions}
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      onRefresh={load}
    >
      {error && (
        <Banner
          tone="danger"
          action={<Button size="sm" variant="secondary" title="Retry" onPress={() => void load()} />}
        >
          {error}
        </Banner>
      )}
      {!home && !error && <Placeholder of="cards" />}
      {home && (
        <>
          <MerchantOutletPickerChips
            label="Business"
            outlets={home.merchants}
            selectedId={merchant?.id ?? null}
            onSelect={showBusiness}
          />
          <InvitationsPrompt expected={focus === 'invitations'} />
          <MerchantStoreChannelPrompt outlets={home.outlets} />
          {home.outlets.length === 0 ? (
            <EmptyState
              title="No outlets yet"
              description="Create your first outlet to start selling."
              actionLabel={focus === 'invitations' ? undefined : 'Create your first outlet'}
              onAction={() => void create.run()}
            >
              <StorefrontHeroIllustration />
            </EmptyState>
          ) : (
            <Section title="Outlets" hint="Open one to sell there.">
              <Card padded={false} style={{ overflow: 'hidden' }}>
                {home.outlets.map((outlet) => (
                  <OutletCard
                    key={outlet.id}
                    outlet={outlet}
                    lastOpened={outlet.id === home.lastOpenedId}
                    openingId={openingId}
                    onPress={() => void open.run(outlet)}
                  />
                ))}
              </Card>
            </Section>
          )}
          {/* Comes later than the outlets, so it stands where it pushes none of them away. */}
          <PriceCorrectionNotice
            quiet
            key={merchant?.id}
            merchantId={merchant?.id}
            role={home.outlets.find(({ role }) => canSeePriceReview(role))?.role}
          />
        </>
      )}
      <Text as="output" variant="sm" tone="muted">
        {(openingId || !(home || error)) && message}
      </Text>
    </MerchantPage>
  );
}
