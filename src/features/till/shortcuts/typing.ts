// A letter may be a shortcut, the start of a scan or the start of a name. What follows it tells which.
import { type RefObject, useEffect, useEffectEvent } from 'react';
import { flushSync } from 'react-dom';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { hasOpenLayer, SCAN_MAX_GAP_MS, scanTold } from '#ui/index.ts';
import { isBoundChord } from './bindings.ts';
import { chordFromKeyboardEvent } from './chords.ts';

/** Letters this close together are a word. */
export const WORD_MAX_GAP_MS = 1000;

const TEXT_FIELDS =
  'input, textarea, select, [contenteditable=""], [contenteditable="true"], [data-pos-ignore-shortcuts="true"]';

export const isIn = (target: EventTarget | null, selector: string): boolean =>
  target instanceof Element && target.closest(selector) !== null;

export const isInTextField = (target: EventTarget | null): boolean => isIn(target, TEXT_FIELDS);

export const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  /^\p{L}$/u.test(key) && !ctrlKey && !metaKey && !altKey;

/** A word typed with no field in focus goes into `field`. Its start is held back for as long as it may be a scan. */
export function useTypingGoesTo(field: RefObject<HTMLInputElement | null>, onText: (text: string) => void): void {
  const begin = useEffectEvent((text: string) => {
    // The next letter must find these in the field.
    flushSync(() => onText(text));
    field.current?.focus();
  });
  useEffect(() => {
    let held: KeyboardEvent[] = [];
    let timer: ReturnType<typeof setTimeout> | undefined;
    const isShortcut = () => held.length === 1 && held.every((press) => isBoundChord(chordFromKeyboardEvent(press)));

    function release(): boolean {
      const isWord = held[0] !== undefined && isLetter(held[0]) && !isShortcut();
      const begins = isWord && !hasOpenLayer() && !useSessionLockStore.getState().isLocked;
      if (begins) begin(held.map(({ key }) => key).join(''));
      held = [];
      return begins;
    }

    function onKeyDown(event: KeyboardEvent): void {
      const { key, timeStamp } = event;
      if (event.ctrlKey || event.metaKey || event.altKey || event.repeat) return;
      if ((key.length !== 1 && key !== 'Enter') || isInTextField(event.target)) return;
      clearTimeout(timer);
      const gap = timeStamp - (held.at(-1)?.timeStamp ?? -Infinity);
      const goesOn = gap <= (isShortcut() && isLetter(event) ? WORD_MAX_GAP_MS : SCAN_MAX_GAP_MS);
      if ((key === 'Enter' || !goesOn) && release()) event.stopPropagation();
      else if (key !== 'Enter') {
        held.push(event);
        if (!isShortcut()) timer = setTimeout(release, SCAN_MAX_GAP_MS);
      }
    }
    const forget = scanTold.subscribe(() => {
      clearTimeout(timer);
      held = [];
    });
    window.addEventListener('keydown', onKeyDown, true);
    return () => {
      forget();
      clearTimeout(timer);
      window.removeEventListener('keydown', onKeyDown, true);
    };
  }, []);
}
