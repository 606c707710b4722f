/*
 * Supplies the user-facing text of the quick fixes and fits it to where the app runs. Phrases that
 * differ by runtime sit in one table, and the functions splice them into longer sentences. The
 * runtime is looked up at the time of a call unless the caller passes one, and nothing here stores
 * it.
 */
import { getNativePlatform } from '#platform/native.ts';
import { getRuntimeTarget, type RuntimeTarget } from '#platform/runtime.ts';
import type { QuickFixKind } from '#state/quick-fix-store.ts';

/**
 * WORDS is indexed with this type, so a new runtime target also needs an entry there.
 */
export type RecoveryRuntime = RuntimeTarget | 'native';

export const UNSENT_SALES =
  'This device still has sales that have not uploaded yet. Wait for Sync to finish, then try again.';
export const OUTLET_DATA_MISSING =
  'This device did not finish downloading outlet data. Try again when you have a connection.';
export const NOTHING_TO_SELL = 'This till can’t sell until its outlet has been downloaded.';
export const NOTHING_CHANGED = 'Nothing was changed, so this till can go on selling.';
export const DONE = 'Done. You can keep working.';

/**
 * The parts are spliced in as they stand: `label` and `place` go inside a sentence and carry no
 * full stop, while `update`, `byHand` and `hint` are whole sentences.
 */
const WORDS = {
  native: {
    label: 'phone app',
    place: 'this phone',
    update: 'It is downloaded and the app restarts.',
    byHand: 'Update the app from the store, then try again.',
    hint: 'If this doesn’t finish, close the app completely and open it again.',
  },
  'web-desktop-host': {
    label: 'desktop app',
    place: 'this desktop app',
    update: 'It is installed and the desktop app restarts.',
    byHand: 'Quit the desktop app, reopen it, then try again.',
    hint: 'If this doesn’t finish, quit the desktop app and open it again.',
  },
  'web-browser': {
    label: 'browser app',
    place: 'this browser',
    update: 'It is fetched and this page reloads.',
    byHand: 'Close the tab, reopen the app, then try again.',
    hint: null,
  },
};

/**
 * The native check comes first and wins, whatever runtime target would be reported.
 */
export const getRecoveryRuntime = (): RecoveryRuntime => (getNativePlatform() ? 'native' : getRuntimeTarget());

export const getRecoveryRuntimeLabel = (runtime = getRecoveryRuntime()): string => WORDS[runtime].label;

/**
 * Null in a browser tab, so the caller has to cope with having no hint to show.
 */
export const getQuickFixFooterHint = (runtime = getRecoveryRuntime()): string | null => WORDS[runtime].hint;

/**
 * Takes no runtime, as it speaks of the device it runs on. In a browser it ends with "Close the
 * tab, reopen the app, then try again."
 */
export const updateStillNeeded = (): string =>
  `This device still needs an app update. ${WORDS[getRecoveryRuntime()].byHand}`;

/**
 * Builds the text for all kinds and then picks one. The Record type makes a quick fix kind without
 * a text a compile error.
 */
export function getQuickFixBody(kind: QuickFixKind, runtime: RecoveryRuntime): string {
  const label = getRecoveryRuntimeLabel(runtime);
  const { place, update } = WORDS[runtime];
  // Shared by the three kinds that download the outlet again over damaged or outdated data; each
  // puts its own cause in front.
  const repair = `Unsent work is backed up first, then the outlet is downloaded again and takes the place of the data on ${place}.`;
  const bodies: Record<QuickFixKind, string> = {
    manual: `This checks the ${label} against the cloud and fixes what is out of step. Unsent work is backed up first.`,
    update_app: `The ${label} needs a newer version to keep syncing. ${update} Unsent work is backed up first.`,
    device_update: `This device has fallen out of step with the cloud. ${repair}`,
    repair_device: `This device’s saved data needs a repair. ${repair}`,
    storage_failed:
      'The data saved on this device is damaged; sales that were not sent yet are safe in a copy. The repair takes them in and downloads the outlet again.',
    storage_full:
      'The storage of this device is full; your sales are safe. Pictures, the previous version of the app and old sales that are saved online make room for new ones.',
    download_failed: `The outlet did not open properly. ${repair}`,
    upgrade_outlet: 'This outlet is due for an upgrade. Waiting sales are sent first, then its data is refreshed here.',
    refresh_device:
      'This device’s copy of the outlet is out of date. Unsent work is kept while it is downloaded again.',
    wait_for_owner: 'This outlet needs an upgrade that only an owner or manager can start, from their own sign-in.',
  };
  return bodies[kind];
}

/**
 * The count only decides whether the paragraph about the backup is added; the number itself is not
 * shown. With 0 the warning stands alone.
 */
export function formatClearOfflineDataWarning({ totalUnsyncedChanges }: { totalUnsyncedChanges: number }): string {
  const warning = `This removes offline outlet data saved on ${WORDS[getRecoveryRuntime()].place} and refreshes the app. Sign in again if asked, then open each outlet from Control Centre (or Select outlet) to download fresh data.`;
  return totalUnsyncedChanges > 0
    ? `${warning}\n\nAny uploads that have not reached the cloud yet are backed up automatically before this refresh.`
    : warning;
}

export const STILL_FULL =
  'There is nothing left that this app could do without. Delete photos, videos or other files from this device, then tap again.';
