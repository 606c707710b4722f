import { Tooltip } from '@base-ui/react/tooltip';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { formatCurrency, formatCurrencyStatShorthand } from '#lib/money.ts';
import { Pressable } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import fit from './fit-text.module.css';
import { FitText, useFit } from './fit-text.tsx';
import styles from './fitting-money.module.css';

const TIP_MS = 3200;
export const FULL_AMOUNT_HINT = 'Shows the full amount';

/** A figure as text. With `fullValue`, `value` is its short form, for when room is short. */
export interface Figure {
  value: string;
  fullValue?: string;
}

export const moneyFigure = (cents: number | null | undefined, currency: string): Figure => ({
  value: formatCurrencyStatShorthand(cents, currency),
  fullValue: formatCurrency(cents, currency),
});

interface FitOptions {
  /** How far the full text shrinks before the short one takes its place. */
  minScale?: number;
  /** Sets the currency's sign smaller, as in an amount that leads a screen. */
  smallSign?: boolean;
  /** Inside a button, which calls `reveal` itself. */
  insideButton?: boolean;
}

export function withSmallSign(text: string): ReactNode {
  const [, sign, figures] = /^([^\d\s+−-]+)(-?\d.*)$/.exec(text) ?? [];
  if (!sign) return text;
  return (
    <>
      <span className={styles.sign}>{sign}</span>
      {figures}
    </>
  );
}

/** The full amount where it fits, else the short one; without a short one it shrinks, for an amount is never cut off. */
export function useFittingMoney({ value, fullValue = value }: Figure, options: FitOptions = {}) {
  const { minScale = 1, smallSign, insideButton } = options;
  const { boxRef, textRef, scale } = useFit();
  const short = useRef<HTMLSpanElement>(null);
  const [reveals, setReveals] = useState(0);
  const showingCompact = scale < minScale && value !== '' && value.length < fullValue.length;

  useEffect(() => {
    if (reveals === 0) return;
    const timer = setTimeout(() => setReveals(0), TIP_MS);
    return () => clearTimeout(timer);
  }, [reveals]);

  const reveal = () => setReveals((count) => (showingCompact ? count + 1 : 0));
  const write = (text: string) => (smallSign ? withSmallSign(text) : text);

  // The full text keeps its place even while it is hidden: it is what is measured.
  const figure = (
    <span ref={boxRef} className={cx(fit.box, 'num')}>
      <span ref={textRef} className={fit.text} style={{ scale, visibility: showingCompact ? 'hidden' : undefined }}>
        {write(fullValue)}
      </span>
      {showingCompact && (
        <span ref={short} className={styles.short}>
          <FitText minScale={0.3}>{write(value)}</FitText>
          {!insideButton && (
            <Pressable
              className={styles.reveal}
              aria-label={fullValue}
              aria-description={FULL_AMOUNT_HINT}
              onPress={reveal}
            />
          )}
        </span>
      )}
      {showingCompact && reveals > 0 && (
        <Tooltip.Root open>
          <Tooltip.Portal>
            <Tooltip.Positioner anchor={short} sideOffset={4} className={styles.place}>
              <Tooltip.Popup role="tooltip" className={styles.tip}>
                {fullValue}
              </Tooltip.Popup>
            </Tooltip.Positioner>
          </Tooltip.Portal>
        </Tooltip.Root>
      )}
    </span>
  );
  return { figure, showingCompact, reveal };
}

export function FittingMoney({ value, fullValue, ...options }: Figure & FitOptions) {
  return useFittingMoney({ value, fullValue }, options).figure;
}
