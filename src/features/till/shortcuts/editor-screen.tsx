/*
 * Lists the actions by category with their current chords, and lets the user rebind or reset them.
 * A press on a row hands the action's id to useChordCapture, which takes the next key and writes
 * it to the bindings store; the rows subscribe to that store and redraw from it. One `capturing`
 * id serves the whole screen, so at most one row waits for a key, and pressing another row moves
 * the wait there. The keys that cannot be changed follow as plain text.
 */
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { showAlert } from '#platform/alerts.ts';
import { Banner, Button, Card, cx, FORM_SCREEN_SETTINGS_MAX_WIDTH, Page, Pressable, Section, Text } from '#ui/index.ts';
import {
  FIXED_SHORTCUT_INFO,
  SHORTCUT_ACTION_BY_ID,
  SHORTCUT_ACTIONS,
  SHORTCUT_CATEGORY_LABELS,
  type ShortcutAction,
} from './actions.ts';
import { useKeyboardShortcutsStore } from './bindings.ts';
import { formatChordLabel } from './chords.ts';
import styles from './editor-screen.module.css';
import { useChordCapture } from './use-chord-capture.ts';

/**
 * Needs just these two texts, so a whole action or a fixed entry can be spread into it and its
 * other fields go unused.
 */
const Words = ({ label, description }: { label: string; description: string }) => (
  <span className={styles.words}>
    <Text weight="semiBold">{label}</Text>
    <Text variant="sm" tone="muted">
      {description}
    </Text>
  </span>
);

interface ActionRowProps {
  action: ShortcutAction;
  isCapturing: boolean;
  onRebind(): void;
}

function ActionRow({ action, isCapturing, onRebind }: ActionRowProps) {
  // Subscribes to the whole store, so a swap, which changes two actions at once, redraws both
  // rows.
  const { bindings, resetBinding } = useKeyboardShortcutsStore();
  const { id, label, defaultChord } = action;
  // `bindings` holds an entry only where the chord differs from the default, hence the fallback:
  // openCart without an entry shows "C". The same absence hides the Reset button below.
  const chord = isCapturing ? 'Press key…' : formatChordLabel(bindings[id] ?? defaultChord);
  // The data attribute makes isInTextField true for this row, so useTypingGoesTo does not take a
  // key pressed with the focus here for the start of a word.
  return (
    <div className={styles.row} data-pos-ignore-shortcuts="true">
      <Pressable className={styles.main} aria-label={`Rebind ${label}`} aria-description={chord} onPress={onRebind}>
        <Words {...action} />
        <kbd className={cx(styles.chord, isCapturing && styles.capturing)}>{chord}</kbd>
      </Pressable>
      {bindings[id] && (
        <Button
          variant="secondary"
          size="sm"
          title="Reset"
          aria-label={`Reset ${label}`}
          onPress={() => resetBinding(id)}
        />
      )}
    </div>
  );
}

export function KeyboardShortcutsScreen() {
  const [capturing, setCapturing] = useChordCapture();

  // Ends a capture as well; otherwise the next key pressed would still be bound, right after
  // everything was restored.
  function resetAll() {
    useKeyboardShortcutsStore.getState().resetAll();
    setCapturing(null);
  }
  // Cancel has no handler, so the bindings and a capture under way stay as they were.
  const askToResetAll = () =>
    showAlert('Reset all shortcuts?', 'Restore every shortcut to its default on this device.', [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Reset', style: 'destructive', onPress: resetAll },
    ]);

  // Sections follow the order of SHORTCUT_CATEGORY_LABELS and rows the order of SHORTCUT_ACTIONS,
  // so reordering either one moves things on this screen.
  return (
    <Page maxWidth={FORM_SCREEN_SETTINGS_MAX_WIDTH} onBack={useSafeBackHandler('/settings')}>
      <div className={styles.prompt}>
        {capturing && (
          <Banner
            tone="warning"
            icon="keypad-outline"
            title={`Press a key for “${SHORTCUT_ACTION_BY_ID[capturing].label}”`}
            onDismiss={() => setCapturing(null)}
          >
            Esc cancels
          </Banner>
        )}
      </div>
      <Banner>
        Stored on this device only — not synced. Defaults work out of the box; tap a row and press a key to rebind.
      </Banner>
      {Object.entries(SHORTCUT_CATEGORY_LABELS).map(([category, title]) => (
        <Section key={category} title={title}>
          <Card padded={false}>
            {SHORTCUT_ACTIONS.filter((action) => action.category === category).map((action) => (
              <ActionRow
                key={action.id}
                action={action}
                isCapturing={action.id === capturing}
                onRebind={() => setCapturing(action.id)}
              />
            ))}
          </Card>
        </Section>
      ))}
      <Section title="Fixed (not remappable)">
        <Card padded={false}>
          {FIXED_SHORTCUT_INFO.map((info) => (
            <div key={info.label} className={cx(styles.row, styles.main)}>
              <Words {...info} />
              <kbd className={cx(styles.chord, styles.fixed)}>{info.chord}</kbd>
            </div>
          ))}
        </Card>
      </Section>
      <Button variant="secondary" title="Reset all to defaults" onPress={askToResetAll} />
    </Page>
  );
}
