/*
 * Lets a user choose the outlet to work in, with one component serving the login, picker and
 * switch variants. One hook supplies the choices and another the opening under way. The body shows
 * a notice once the opening is done, a progress panel while it downloads, and the grid of cards
 * otherwise. Pressing a card calls select, whose state changes move the body between these views.
 */
import { Redirect, router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { signOut } from '#features/shell/sign-out.ts';
import { SIGN_IN_ROUTE } from '#services/auth/hooks.ts';
import { clearPendingStoreLogin, readPendingStoreLogin } from '#services/auth/sign-in/pending-store-login.ts';
import { startStoreCreation } from '#services/outlets/selection/start-store-creation.ts';
import type { SelectionVariant } from '#services/outlets/selection/store-choices.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, EmptyState, Page, Row, Skeleton } from '#ui/index.ts';
import { InvitationsPrompt } from '../invitations/invitations-prompt.tsx';
import { NoticePanel, ProgressPanel } from './opening-panel.tsx';
import { OutletCard } from './outlet-card.tsx';
import styles from './store-selection.module.css';
import { useStoreChoices, useStoreOpening } from './use-store-selection.ts';

function abandonSignIn(): void {
  // The pending login is dropped before leaving, so that coming back to the chooser without a user
  // leads to sign-in again.
  clearPendingStoreLogin();
  router.replace(SIGN_IN_ROUTE);
}

function StoreSelection({ variant }: { variant: SelectionVariant }) {
  const { user, isAuthenticated, selectedStore } = useAuthStore();
  const { choices, reload } = useStoreChoices(variant);
  const { opening, select, cancel } = useStoreOpening(variant);
  const goBack = useSafeBackHandler();
  const switching = variant === 'switch';
  // Back is offered when switching, or when a store is already open and there is history to return
  // to. Otherwise it is undefined, and a signed-in user gets the Sign Out button instead. Someone
  // not yet authenticated goes back to sign-in.
  const wayBack = switching || (selectedStore && router.canGoBack()) ? goBack : undefined;
  const onBack = isAuthenticated ? wayBack : abandonSignIn;

  function body() {
    if (opening?.done) return <NoticePanel {...opening.done} />;
    // During the device stage the grid stays up and the chosen card shows its spinner; the other
    // stages swap in the panel with its Cancel button.
    if (opening?.progress && opening.progress.stage !== 'device') {
      return <ProgressPanel name={opening.store.name} progress={opening.progress} onCancel={cancel} />;
    }
    // The empty message needs a finished load with no stores and no error, so a failed load isn't
    // shown as having no outlets. During an opening the two buttons below are disabled, while the
    // cards still take presses and select ignores them.
    return (
      <>
        {isAuthenticated && <InvitationsPrompt />}
        {choices?.error && (
          <Banner tone="warning" action={<Button size="sm" variant="secondary" title="Try again" onPress={reload} />}>
            {choices.error}
          </Banner>
        )}
        {choices?.stores.length === 0 && !choices.error && (
          <EmptyState
            icon="storefront-outline"
            title="No outlets yet"
            description="Ask the owner to add you to one, or create a store of your own."
          />
        )}
        <div className={styles.grid} aria-busy={!choices || opening !== null}>
          {!choices && [0, 1].map((key) => <Skeleton key={key} height={136} className={styles.waiting} />)}
          {choices?.stores.map((store) => (
            <OutletCard
              key={store.id}
              store={store}
              current={switching && store.id === selectedStore?.id}
              busy={store.id === opening?.store.id}
              onPress={() => select(store)}
            />
          ))}
        </div>
        <Row gap="sm" wrap>
          <Button
            variant="ghost"
            icon="add"
            title="Create a store"
            needsNetwork
            disabled={opening !== null}
            onPress={() => startStoreCreation(variant)}
          />
          {!onBack && (
            <Button
              variant="ghost"
              icon="log-out-outline"
              title="Sign Out"
              disabled={opening !== null}
              onPress={signOut}
            />
          )}
        </Row>
      </>
    );
  }

  return (
    <Page
      title={switching ? 'Switch store' : 'Choose an outlet'}
      subtitle={user?.first_name ? `Where are you working, ${user.first_name}?` : undefined}
      onBack={onBack}
      maxWidth={880}
      className={switching ? undefined : styles.screen}
    >
      {body()}
    </Page>
  );
}

export function StoreSelectionScreen() {
  const { variant } = useRouteParams();
  // During sign-in there may be no user yet, only a pending login; either one is enough to stay
  // here.
  const isKnown = useAuthStore((state) => state.user !== null);
  // A reload forgets the credentials that were waiting for the choice.
  if (!isKnown && !readPendingStoreLogin()) return <Redirect href={SIGN_IN_ROUTE} />;
  // Anything but 'login' becomes the picker, so this route can't produce the switch variant.
  return <StoreSelection variant={variant === 'login' ? 'login' : 'picker'} />;
}

export const SwitchStoreScreen = () => <StoreSelection variant="switch" />;
