/*
 * Holds the state behind the outlet chooser: one hook loads the list, the other opens a store. An
 * opening starts with just the store, takes on progress, and ends in a notice that moves on by
 * itself or in immediate navigation. A cancelled or empty result sets it back to null. The abort
 * controller kept in a ref is also the lock that lets one opening run at a time.
 */
import { useEffect, useRef, useState } from 'react';
import { settlePasscodeRotation } from '#features/auth/passcode/forced-change.ts';
import { type Path, router } from '#platform/navigation.ts';
import { whileRouting } from '#services/navigation/guard-hold.ts';
import type { OutletEntryProgress } from '#services/outlets/entry/enter-outlet.ts';
import { type SnapshotNotice, selectStore } from '#services/outlets/selection/select-store.ts';
import {
  loadStoreChoices,
  type SelectionVariant,
  type StoreChoice,
  type StoreChoices,
} from '#services/outlets/selection/store-choices.ts';

const AUTO_CONTINUE_MS = 1500;

export interface Opening {
  store: StoreChoice;
  progress?: OutletEntryProgress;
  done?: { notice: SnapshotNotice; href: Path };
}

/** Undefined while it loads. */
export function useStoreChoices(variant: SelectionVariant) {
  const [choices, setChoices] = useState<StoreChoices>();
  useEffect(() => {
    // Reload clears the list, which runs this effect again; a loaded list stops it from fetching
    // twice.
    if (choices) return;
    let wanted = true;
    // An answer that arrives after the cleanup is dropped.
    void loadStoreChoices(variant).then((loaded) => wanted && setChoices(loaded));
    return () => {
      wanted = false;
    };
  }, [choices, variant]);
  return { choices, reload: () => setChoices(undefined) };
}

export function useStoreOpening(variant: SelectionVariant) {
  const [opening, setOpening] = useState<Opening | null>(null);
  const running = useRef<AbortController | null>(null);
  const cancel = () => running.current?.abort();

  // Leaving this screen cancels the switch, or the till would change outlet after the user went back to it.
  useEffect(() => () => running.current?.abort(), []);

  const href = opening?.done?.href;
  // Leaving the screen clears the timer, so pressing the button early doesn't lead to a second
  // navigation.
  useEffect(() => {
    if (!href) return;
    const timer = setTimeout(() => router.replace(href), AUTO_CONTINUE_MS);
    return () => clearTimeout(timer);
  }, [href]);

  async function select(store: StoreChoice): Promise<void> {
    if (running.current) return console.info('[StoreSelection] An outlet is already opening; tap ignored');
    running.current = new AbortController();
    const { signal } = running.current;
    setOpening({ store });
    const onProgress = (progress: OutletEntryProgress) => setOpening({ store, progress });
    const watch = { signal, onProgress, onSignedIn: settlePasscodeRotation };
    const selection = await whileRouting(() => selectStore(store, variant, watch));
    // Frees the lock so that a cancelled opening can be tried again. An abort wins even if a
    // selection came back.
    running.current = null;
    if (!selection || signal.aborted) setOpening(null);
    else if (selection.notice) setOpening({ store, done: { notice: selection.notice, href: selection.href } });
    else router.replace(selection.href);
  }

  return { opening, select, cancel };
}
