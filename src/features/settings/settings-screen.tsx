/*
 * Draws the settings page as two columns of link groups and tools. The link tables are plain data
 * that `Links` filters by what the user may open and turns into rows, in the order of the table.
 * The selected outlet, the user's role and permissions and a storage snapshot decide which further
 * parts appear. Signing out asks first, then hands over to `signOutTo` along with the way to the
 * landing page.
 */
import type { ReactNode } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { signOutTo } from '#features/shell/sign-out.ts';
import { SupportActionRow } from '#features/support/support-action-row.tsx';
import { type Path, router } from '#platform/navigation.ts';
import { getStoragePersistenceSnapshot } from '#platform/storage-persistence.ts';
import { describeStoragePersistence } from '#platform/storage-texts.ts';
import { getVersionLabel } from '#platform/version.ts';
import { jobMayAutoFetchMerchantOrg } from '#services/auth/permissions/jobs.ts';
import { navigateToUnauthenticatedLanding } from '#services/navigation/unauthenticated-landing.ts';
import { canRunSupportQueries } from '#services/settings/support-query.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { openQuickFixAssistant } from '#state/quick-fix-store.ts';
import { Button, Card, confirm, Grid, type IconName, Page, Section, Stack, Text, useAction } from '#ui/index.ts';
import { DisplaySection } from './display-section.tsx';
import { SampleDataSection } from './sample-data-section.tsx';
import styles from './settings.module.css';
import { SupportConsole } from './support-console.tsx';
import { useUpdateCheck } from './use-update-check.ts';

/**
 * `Links` reads these fields by position. Title and description are both strings, so the compiler
 * won't notice if the two are swapped.
 */
type Link = [title: string, description: string, icon: IconName, href: Path];

const TILL: Link[] = [
  ['Printers', 'Receipts and labels', 'print-outline', '/printer-settings'],
  ['Keyboard Shortcuts', "Choose the register's keys", 'keypad-outline', '/settings/keyboard-shortcuts'],
];

const DATA: Link[] = [
  ['Review', 'What needs your attention on this device', 'alert-circle-outline', '/settings/attention'],
  ['Sync status', 'What waits to go up, backups and storage', 'sync-outline', '/settings/sync-status'],
  ['Data usage', 'How much internet this device uses, day by day', 'cellular-outline', '/settings/data-usage'],
];

/**
 * These join the Account group when `jobMayAutoFetchMerchantOrg` accepts the role. Each link must
 * still pass `mayOpen` like the others.
 */
const BUSINESS: Link[] = [
  ['Business', 'Profile and verification', 'business-outline', '/merchant/profile'],
  ['Outlets', 'Tenders, taxes, delivery and storefront', 'storefront-outline', '/merchant/outlets'],
];

/**
 * The group's other rows start something on the spot and have no path, so `SettingsScreen` passes
 * them as children instead of listing them here.
 */
const SUPPORT: Link[] = [
  ['Device & support', 'Send a report to support, and get a ticket', 'paper-plane-outline', '/merchant/device-support'],
];

const ACCOUNT: Link[] = [
  ['My Profile', "Your details, passcode and this device's name", 'person-outline', '/profile'],
  ['Photo ID', 'Verify your identity', 'id-card-outline', '/settings/identity'],
];

/**
 * Rows for the links the user may open, followed by the children, which are not filtered here. If
 * no link passes, the section and its title still stand.
 */
function Links({ title, links, children }: { title: string; links: Link[]; children?: ReactNode }) {
  const { can } = usePermission();
  // Inside the `map`, `title` is the link's own and hides the section's. The path serves as the
  // key, so one group must not list the same path twice.
  return (
    <Section title={title}>
      <Card padded={false} className={styles.rows}>
        {links
          .filter(([, , , href]) => mayOpen(href, can))
          .map(([title, description, icon, href]) => (
            <SupportActionRow
              key={href}
              title={title}
              description={description}
              icon={icon}
              onPress={() => router.push(href)}
            />
          ))}
        {children}
      </Card>
    </Section>
  );
}

/**
 * The Sign Out button takes its loading state from the action that runs this, so the steps are
 * awaited rather than just started.
 */
async function askAndSignOut(): Promise<void> {
  const options = { confirmText: 'Sign Out', destructive: true };
  // A refusal ends it here, before anything is logged or signed out.
  if (!(await confirm('Sign Out', 'Are you sure you want to sign out?', options))) return;
  console.log('[Settings] User initiated logout');
  // Navigation goes in as a callback, which leaves its moment to `signOutTo`. The callback returns
  // the navigation's result so that it can be waited for.
  await signOutTo(() => {
    console.log('[Settings] Logout complete, navigating to unauthenticated landing');
    return navigateToUnauthenticatedLanding();
  });
}

export function SettingsScreen() {
  // May be missing: the page then has no subtitle and leaves out the sample data section.
  const store = useAuthStore((state) => state.selectedStore);
  // `role` decides on the Business links, while `can` gates the support console and the sample
  // data. The latter needs the right to create products and the right to delete them, since the
  // section may offer either.
  const { can, role } = usePermission();
  // This makes no use of the database, only of the hook's way of loading. Until the snapshot is
  // there, the text at the foot of the page stays empty.
  const storage = useLocalQuery(() => getStoragePersistenceSnapshot(), []).data;
  // `doing` has two uses in the update row: a text such as "Checking…" replaces the version label
  // and marks the row busy. When it is false, the label shows.
  const update = useUpdateCheck();
  const signOut = useAction(askAndSignOut);
  return (
    <Page subtitle={store?.name}>
      <Grid min={400} gap="group" align="start">
        <Stack gap="group">
          <DisplaySection />
          <Links title="Till" links={TILL} />
          <Links title="Account" links={jobMayAutoFetchMerchantOrg(role) ? [...ACCOUNT, ...BUSINESS] : ACCOUNT} />
        </Stack>
        <Stack gap="group">
          <Links title="Sync and data" links={DATA} />
          <Links title="This app" links={SUPPORT}>
            <SupportActionRow
              icon="cloud-download-outline"
              title="Check for updates"
              description={update.doing || getVersionLabel()}
              busy={Boolean(update.doing)}
              onPress={update.check}
            />
            <SupportActionRow
              icon="construct-outline"
              title="Quick Fix"
              description="Check this device and repair what is stuck"
              onPress={() => openQuickFixAssistant()}
            />
          </Links>
          {canRunSupportQueries(can) && <SupportConsole />}
          <Button
            variant="secondary"
            size="lg"
            icon="log-out-outline"
            title="Sign Out"
            loading={signOut.busy}
            onPress={signOut.run}
          />
          {/* These come late or not at all, so no control stands below them. */}
          {store && can('products', 'create') && can('products', 'delete') && <SampleDataSection storeId={store.id} />}
          <Text variant="sm" tone="muted">
            {storage && describeStoragePersistence(storage.state)}
          </Text>
        </Stack>
      </Grid>
    </Page>
  );
}
