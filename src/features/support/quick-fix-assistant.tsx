/*
 * Shows the Quick Fix Assistant and runs the repair for the kind of trouble held in the store. The
 * store keeps what must be seen from elsewhere: the kind, whether a fix runs, whether it is set
 * aside, and the number of the opening. The hook keeps the progress text and how the last run
 * ended. `run` marks the store as running and passes progress on, and `finish` ends that unless
 * the app is about to reload. The component works out from both when the window may show and what
 * closing it means.
 */
import { useState } from 'react';
import { untilNobodyIsServed } from '#features/till/until-nobody-is-served.ts';
import { useWhenHandsAreFree } from '#features/till/use-when-hands-are-free.ts';
import {
  getQuickFixBody,
  getQuickFixFooterHint,
  getRecoveryRuntime,
  STILL_FULL,
} from '#services/support/repair/texts.ts';
import { type QuickFixKind, useQuickFixStore } from '#state/quick-fix-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { Button, IconDisc, Modal, Spinner, Text } from '#ui/index.ts';
import styles from './quick-fix-assistant.module.css';

/**
 * Long enough to read "Fixed" before `finish` resets the episode.
 */
const SUCCESS_SHOWN_MS = 1200;
const TRY_AGAIN = 'Something went wrong. Tap the button again.';

/** All else takes the till away for a moment, so the assistant comes back over it. */
const TILL_STANDS = ['receiving', 'done', 'failed'];

const LABELS: Partial<Record<QuickFixKind, string>> = {
  upgrade_outlet: 'Upgrade this outlet',
  refresh_device: 'Refresh outlet data',
  wait_for_owner: 'Ask an owner or manager',
  update_app: 'Update the app',
  repair_device: 'Repair this device',
  storage_failed: 'Repair this device',
  storage_full: 'Free up space',
};

/** How the last action ended, and in which opening: a later one starts afresh. */
interface Outcome {
  opening: number;
  error?: string;
}

function useQuickFix() {
  const [progress, setProgress] = useState('');
  const [isReceiving, setReceiving] = useState(false);
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const opening = useQuickFixStore((state) => state.opening);

  // Ends a run. No text means success, so a caller that reports a failure must pass a text that is
  // not empty.
  function finish(error?: string) {
    // Taken from the store now and not from the render in which the run began, so the outcome
    // belongs to the opening that is current when the fix ends.
    const { opening, setRunning } = useQuickFixStore.getState();
    setOutcome({ opening, error });
    setRunning(false, { failed: Boolean(error) });
    if (error) return;
    setTimeout(() => {
      const now = useQuickFixStore.getState();
      // The assistant may have been opened again while "Fixed" was showing. If the run ended in
      // opening 3 and the store is now at 4, this timer leaves the new one alone.
      if (now.opening === opening) now.resetAutoEpisode();
    }, SUCCESS_SHOWN_MS);
  }

  async function run() {
    // Read at the press and not from the render, so a second quick press already finds `running`
    // set and does nothing.
    const { kind, running, setRunning } = useQuickFixStore.getState();
    if (running || kind === 'wait_for_owner') return;
    // On a full disk a part of the app may be missing, and without a line it can't be had.
    const fallback = kind === 'storage_full' ? STILL_FULL : TRY_AGAIN;
    setOutcome(null);
    setProgress('Starting fix…');
    setRunning(true);
    try {
      // Loaded inside the try, so that a failed download of the repair code also ends in `finish`
      // and the button is freed.
      const { runQuickFixAction } = await import('#services/support/repair/quick-fix.ts');
      const onProgress = (phase: string, text: string) => {
        setProgress(text);
        setReceiving(phase === 'receiving');
        // A user who went on working is left alone in the phases of `TILL_STANDS`. In any other
        // phase the assistant comes back into view.
        if (!TILL_STANDS.includes(phase)) useQuickFixStore.getState().setAside(false);
      };
      // The last argument is a wait that the repair can call. `isAside` is looked up in the store
      // on each check, since the user may set the assistant aside, or get it back, long after the
      // fix began.
      const result = await runQuickFixAction(kind, onProgress, () =>
        untilNobodyIsServed(() => useQuickFixStore.getState().isAside),
      );
      // Before a reload nothing is finished, so the button keeps its spinner until the page goes.
      // `||` also replaces an empty error text, which `finish` would take for success.
      if (!result.reloading) finish(result.ok ? undefined : result.error || fallback);
    } catch (error) {
      console.error('[QuickFixAssistant] The fix failed:', error);
      finish(fallback);
    }
  }

  // An outcome from opening 2 is ignored once the store is at 3, so an old error or "Fixed" does
  // not show in a new opening.
  const current = outcome?.opening === opening ? outcome : null;
  return { run, progress, isReceiving, error: current?.error, succeeded: current !== null && !current.error };
}

export function QuickFixAssistant() {
  const { visible, kind, auto, running, isAside, setAside, dismiss, resetAutoEpisode } = useQuickFixStore();
  const isLocked = useSessionLockStore((state) => state.isLocked);
  // Free hands matter only to an assistant that opened by itself and was not set aside.
  const isFree = useWhenHandsAreFree(visible && auto && !isAside);
  const { run, progress, isReceiving, error, succeeded } = useQuickFix();
  const [runtime] = useState(getRecoveryRuntime);
  const hint = getQuickFixFooterHint(runtime);
  const label = LABELS[kind] ?? 'Check and fix';
  const waitsForOwner = kind === 'wait_for_owner';
  const subline = waitsForOwner ? 'No action needed on this device' : 'Tap once · then wait';
  // Closing a fix that worked must not silence the next trouble.
  const close = succeeded ? resetAutoEpisode : dismiss;
  // While data is being received the fix can go on behind the till, so closing sets the window
  // aside. In other phases of a running fix the window counts as busy.
  const mayGoOn = running && isReceiving;

  // A lock or being set aside hides the window in any case. Beyond that an automatic opening waits
  // for free hands, but `running` keeps a fix that has begun in view even if a sale starts.
  return (
    <Modal
      framed
      visible={visible && !isLocked && !isAside && (isFree || !auto || running)}
      onClose={mayGoOn ? () => setAside(true) : close}
      busy={running && !mayGoOn}
      closeOnBackdrop={false}
      aria-label="Quick Fix Assistant"
      className={styles.card}
    >
      <IconDisc
        icon={succeeded ? 'checkmark' : 'construct-outline'}
        size={64}
        tone={succeeded ? 'success' : 'primary'}
      />
      <h2>Quick Fix Assistant</h2>
      <p>{getQuickFixBody(kind, runtime)}</p>
      <Button
        size="lg"
        fullWidth
        className={styles.action}
        aria-label={label}
        aria-disabled={running || succeeded}
        disabled={waitsForOwner && !running}
        onPress={() => void run()}
      >
        {running ? (
          <span className={styles.progress}>
            <Spinner />
            {progress || 'Please wait…'}
          </span>
        ) : (
          <span className={styles.lines}>
            {succeeded ? 'Fixed' : label}
            <small>{succeeded ? 'You can keep working' : subline}</small>
          </span>
        )}
      </Button>
      <span className="sr" role="status">
        {(running || succeeded) && progress}
      </span>
      {hint && (
        <Text as="p" variant="sm" tone="muted">
          {hint}
        </Text>
      )}
      {error && (
        <Text as="p" variant="sm" tone="danger" role="alert">
          {error}
        </Text>
      )}
      {mayGoOn ? (
        <Button title="Keep working meanwhile" variant="ghost" onPress={() => setAside(true)} />
      ) : (
        <Button
          title="I’ll do this later"
          variant="ghost"
          aria-label="Close Quick Fix Assistant"
          disabled={running}
          onPress={close}
        />
      )}
    </Modal>
  );
}
