/**
 * Draws the brand as inline SVG, either the whole word or a small mark. The variant settles the
 * view box, the default height and the stroke; the width follows from the height, and the main
 * strokes take the ink through `currentColor`.
 */
interface TavoWordmarkProps {
  variant?: 'wordmark' | 'icon';
  /** The ground it stands on; the theme's by default. */
  appearance?: 'light' | 'dark';
  height?: number;
  label?: string;
  className?: string;
}

/**
 * Keyed by the ground, not the ink: a light ground gets navy, a dark one white. `light-dark()`
 * follows the CSS colour scheme in force.
 */
const INKS = { light: 'var(--brand-navy)', dark: '#fff', theme: 'light-dark(var(--brand-navy), #fff)' };

/** Drawn, not set in type, so it is the same in every typeface. The o is a coin. */
export function TavoWordmark({
  variant = 'wordmark',
  appearance,
  height,
  label = 'Tavo',
  className,
}: TavoWordmarkProps) {
  const isIcon = variant === 'icon';
  const [boxWidth, boxHeight] = isIcon ? [100, 100] : [257, 100];
  // The word at its default 56 is 56 * 257 / 100 = 143.92 wide; the mark is square, 42 by 42.
  const shown = height ?? (isIcon ? 42 : 56);
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`0 0 ${boxWidth} ${boxHeight}`}
      width={(shown * boxWidth) / boxHeight}
      height={shown}
      className={className}
      style={{ color: INKS[appearance ?? 'theme'], flex: 'none' }}
      fill="none"
      stroke="currentColor"
      strokeWidth={isIcon ? 19 : 14}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {isIcon ? (
        <>
          <path d="M17 19h66M50 19v64" />
          <circle cx="80" cy="80" r="12" fill="var(--brand-sky)" stroke="none" />
        </>
      ) : (
        <>
          <path d="M14 18h54M41 18v63M113 42v39M135 42l19 39 19-39" />
          <circle cx="92" cy="61.5" r="20" />
          <circle cx="212" cy="61.5" r="20" stroke="var(--brand-sky)" />
        </>
      )}
    </svg>
  );
}
