/*
 * Lists packs as cards that can be reordered by a long press and drag, or with the arrow keys on
 * the handle. While dragging, the held card is merely shifted on screen; the order changes on
 * release, when the owner gets a new array. Both ways end in the same move, which keeps the target
 * inside the list.
 */
import { type KeyboardEvent, type PointerEvent, type ReactNode, useState } from 'react';
import { clamp } from '#lib/values.ts';
import type { PackDraft } from '#services/catalog/units/units-draft.ts';
import { cx, IconButton } from '#ui/index.ts';
import styles from './units.module.css';

/** Pixels of dragging for one place. */
export const PACK_DRAG_STEP = 64;
const LONG_PRESS_MS = 180;
const KEY_STEPS: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 };

interface PackListProps {
  packs: readonly PackDraft[];
  isReadonly?: boolean;
  onReorder(packs: PackDraft[]): void;
  renderPack(pack: PackDraft, handle: ReactNode): ReactNode;
}

/** Cards that open to any height, so a drag counts fixed steps where `ReorderList` measures its rows. */
export function PackList({ packs, isReadonly, onReorder, renderPack }: PackListProps) {
  // One press at a time for the whole list, or null. The travel is the distance in pixels from
  // where the pointer went down.
  const [press, setPress] = useState<{ id: string; startY: number; travel: number; isHeld: boolean } | null>(null);

  function move(pack: PackDraft, places: number) {
    const from = packs.indexOf(pack);
    // Limits the target to the list. In a list of 3, moving index 1 by 2 places asks for 3 and
    // lands on 2; if the place stays the same, the owner is not called.
    const to = clamp(from + places, 0, packs.length - 1);
    if (to !== from) onReorder(packs.toSpliced(from, 1).toSpliced(to, 0, pack));
  }

  const handleOf = (pack: PackDraft) => ({
    onPointerDown({ currentTarget, pointerId, clientY, button }: PointerEvent) {
      if (button !== 0) return;
      // Keeps moves and the release coming to the handle when the pointer leaves it.
      currentTarget.setPointerCapture(pointerId);
      setPress({ id: pack.id, startY: clientY, travel: 0, isHeld: false });
      setTimeout(() => setPress((now) => now && { ...now, isHeld: true }), LONG_PRESS_MS);
    },
    // Movement before the hold counts as well, so the card jumps to the pointer once it is held.
    onPointerMove: ({ clientY }: PointerEvent) => setPress((now) => now && { ...now, travel: clientY - now.startY }),
    onPointerUp() {
      // Rounds to the nearest place: 150 pixels are 2.34 steps and move 2 places, while 30 pixels
      // are 0.47 and move none.
      if (press?.isHeld) move(pack, Math.round(press.travel / PACK_DRAG_STEP));
      setPress(null);
    },
    // A cancelled gesture drops the drag without reordering.
    onPointerCancel: () => setPress(null),
    onKeyDown(event: KeyboardEvent) {
      // Other keys give undefined and keep their normal effect.
      const places = KEY_STEPS[event.key];
      if (!places) return;
      event.preventDefault();
      move(pack, places);
    },
  });

  return (
    <ol className={styles.packs}>
      {packs.map((pack) => {
        const isHeld = press?.isHeld && press.id === pack.id;
        const handle = (
          <IconButton
            icon="reorder-three-outline"
            label={`Reorder ${pack.name}`}
            className={styles.handle}
            disabled={isReadonly}
            {...(!isReadonly && handleOf(pack))}
          />
        );
        return (
          <li
            key={pack.id}
            className={cx(isHeld && styles.held)}
            style={isHeld ? { translate: `0 ${press.travel}px` } : undefined}
          >
            {renderPack(pack, handle)}
          </li>
        );
      })}
    </ol>
  );
}
