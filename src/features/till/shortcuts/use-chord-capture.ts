/*
 * Turns the next key press into the chord of a chosen action. While an action is set, a window
 * listener reads each press and passes a usable chord to `bind`, which stores it or asks about a
 * clash. The capture lasts until `end` clears the action; a refused chord leaves it running, so
 * another can be tried at once.
 */
import { useEffect, useState } from 'react';
import { showAlert } from '#platform/alerts.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { hasOpenLayer } from '#ui/index.ts';
import { SHORTCUT_ACTION_BY_ID, type ShortcutActionId } from './actions.ts';
import { useKeyboardShortcutsStore } from './bindings.ts';
import { chordFromKeyboardEvent, formatChordLabel, isBindableChord } from './chords.ts';

function bind(id: ShortcutActionId, chord: string, end: () => void): void {
  const { setBinding } = useKeyboardShortcutsStore.getState();
  const result = setBinding(id, chord);
  if (result.ok) {
    end();
  } else if (result.reason === 'invalid') {
    showAlert('Invalid shortcut', 'That key combination cannot be used. Try another.');
  } else {
    const holder = SHORTCUT_ACTION_BY_ID[result.conflictWith].label;
    const swap = () => {
      // The first attempt changed nothing, so the same chord is sent again: with openCart on KeyC
      // and "/" pressed, openCart gets Slash and focusSearch gets KeyC.
      setBinding(id, chord, { swap: true });
      end();
    };
    showAlert('Shortcut in use', `${formatChordLabel(chord)} is already assigned to “${holder}”. Swap them?`, [
      { text: 'Cancel', style: 'cancel', onPress: end },
      { text: 'Swap', onPress: swap },
    ]);
  }
}

/** While an action is set, the next key pressed becomes its chord, and nobody else hears it. */
export function useChordCapture() {
  const [capturing, setCapturing] = useState<ShortcutActionId | null>(null);
  useEffect(() => {
    if (!capturing) return;
    const end = () => setCapturing(null);
    const onKeyDown = (event: KeyboardEvent) => {
      // An alert is answered with the keyboard too, and a passcode is no shortcut.
      if (hasOpenLayer() || useSessionLockStore.getState().isLocked) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const chord = chordFromKeyboardEvent(event);
      // Escape is tested first, so it cancels and is never bound here. A modifier on its own is
      // passed over, which lets Ctrl+Shift+KeyS be built up key by key.
      if (event.key === 'Escape') end();
      else if (!event.repeat && isBindableChord(chord)) bind(capturing, chord, end);
    };
    // The capture phase on window comes before handlers on the page's elements, so a key that is
    // already bound can be caught before they act on it.
    window.addEventListener('keydown', onKeyDown, true);
    return () => window.removeEventListener('keydown', onKeyDown, true);
  }, [capturing]);
  return [capturing, setCapturing] as const;
}
