/*
 * Holds a user at a store whose setup is unfinished until a recheck finds nothing missing, then
 * redirects to the register. The outer component reads the auth store and either sends the user to
 * the outlet picker or mounts the waiting room. The button and useWaitingCheck are given the same
 * action, so every outcome lands in one state object.
 */
import { useEffect, useState } from 'react';
import { Redirect, router } from '#features/shell/navigation.tsx';
import { OUTLET_PICKER_HREF, REGISTER_HREF } from '#services/navigation/paths.ts';
import { recheckStoreSetup } from '#services/outlets/setup/recheck.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { succeedOutletLaunch } from '#state/outlet-launch-store.ts';
import {
  Button,
  Card,
  IconDisc,
  keepLatePresses,
  ScreenWrapper,
  Stack,
  Text,
  useAction,
  useTabTitle,
} from '#ui/index.ts';
import styles from './migration-waiting.module.css';
import { useWaitingCheck } from './use-waiting-check.ts';

function WaitingRoom({ storeId, storeName }: { storeId: string; storeName: string }) {
  useTabTitle('Store update needed');
  // Each check replaces the whole object, so a new result also drops the earlier status text.
  const [{ status, ready }, setCheck] = useState<{ status?: string; ready?: boolean }>({});

  const check = useAction(async () => {
    try {
      const missing = await recheckStoreSetup(storeId);
      // An empty list is the one result that opens the register. Two missing items A and B read
      // "Still waiting on: A, B."
      setCheck(missing.length === 0 ? { ready: true } : { status: `Still waiting on: ${missing.join(', ')}.` });
    } catch (error) {
      console.warn('[StoreMigrationWaiting] Check failed', error);
      // A failed check counts as not ready, so the user stays here and can press again.
      setCheck({ status: 'Could not check for updates. Try again in a moment.' });
    }
  });
  useWaitingCheck(check.run);

  if (ready) return <Redirect href={REGISTER_HREF} />;
  return (
    <ScreenWrapper scrollable>
      <div className={styles.column}>
        <IconDisc icon="hourglass-outline" size={72} tone="primary" />
        <Text as="h1" variant="xl" weight="bold">
          Store update needed
        </Text>
        <Text as="p" tone="neutral">
          {storeName} needs a one-time setup by the store owner before everyone can use the updated POS.
        </Text>
        <Card>
          <Stack gap="xs">
            <Text as="h2" variant="md" weight="bold">
              Ask your owner to sign in
            </Text>
            <Text as="p" variant="sm" tone="neutral">
              The owner should open Tavo on their device and complete the store setup wizard. Once they finish, sync on
              this device and you will be ready to sell.
            </Text>
          </Stack>
        </Card>
        <p role="status" className={styles.status}>
          {status}
        </p>
        <Button ref={keepLatePresses} size="lg" title="Check for updates" loading={check.busy} onPress={check.run} />
        <Button
          ref={keepLatePresses}
          variant="ghost"
          title="Switch store"
          onPress={() => router.replace(OUTLET_PICKER_HREF)}
        />
      </div>
    </ScreenWrapper>
  );
}

export function MigrationWaitingScreen() {
  const { user, selectedStore: store } = useAuthStore();
  // Hooks must come before the early return, so this also runs on mount when the render below
  // redirects.
  useEffect(succeedOutletLaunch, []);
  if (!user || !store) return <Redirect href={OUTLET_PICKER_HREF} />;
  // The key remounts the room when the user or store changes; otherwise a ready flag or status
  // from one store would carry over to the next.
  return <WaitingRoom key={`${user.id}:${store.id}`} storeId={store.id} storeName={store.name || 'This store'} />;
}
