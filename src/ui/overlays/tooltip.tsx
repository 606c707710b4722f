import { Tooltip as Base } from '@base-ui/react/tooltip';
import { type ReactElement, useEffect, useState } from 'react';
import { withUnbrokenFigures } from '#lib/quantity.ts';
import { useLongPress } from '../hooks/use-long-press.ts';
import { POPUP_PLACEMENT } from './placement.ts';
import styles from './tooltip.module.css';

const PRESS_SHOWS_MS = 3200;
const BRIEF_MS = 2200;

export interface TooltipProps {
  text: string;
  /** One element that passes its props and ref on. It needs its own label: a tooltip is only seen. */
  children: ReactElement;
  /** A press shows it for a moment too, for screens without a pointer. `briefly`: a second press hides it. */
  showOnPress?: boolean | 'briefly';
  /** So does a long press, which then presses nothing. */
  showOnHold?: boolean;
  disabled?: boolean;
  side?: 'top' | 'right';
}

export function Tooltip({ text, children, showOnPress, showOnHold, disabled, side }: TooltipProps) {
  const [pointedAt, setPointedAt] = useState(false);
  const [presses, setPresses] = useState(0);
  const brief = showOnPress === 'briefly';
  const hold = useLongPress(showOnHold ? () => setPresses(presses + 1) : undefined);

  useEffect(() => {
    if (presses === 0) return;
    const timer = setTimeout(() => setPresses(0), brief ? BRIEF_MS : PRESS_SHOWS_MS);
    return () => clearTimeout(timer);
  }, [presses, brief]);

  return (
    <Base.Root open={!disabled && (pointedAt || presses > 0)} onOpenChange={setPointedAt} disableHoverablePopup>
      <Base.Trigger
        {...hold}
        render={children}
        delay={200}
        onClick={showOnPress ? () => setPresses(brief && presses > 0 ? 0 : presses + 1) : undefined}
      />
      <Base.Portal>
        <Base.Positioner {...POPUP_PLACEMENT} side={side} className={styles.positioner}>
          <Base.Popup role="tooltip" className={styles.tooltip}>
            {withUnbrokenFigures(text)}
            <Base.Arrow className={styles.arrow} />
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
