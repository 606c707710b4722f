// Pictures, so their colours are their own and not the theme's.
import type { CSSProperties } from 'react';

/**
 * Each number is a stripe's position. Stripes are 22 wide and start at x = 54, so the six end at
 * 54 + 6 × 22 = 186, two units beyond the board above them on either side.
 */
const AWNING_STRIPES = [0, 1, 2, 3, 4, 5];
/**
 * Drawn from its own origin, 28 wide with its base at y = 14, so a `translate` is enough to place
 * each copy.
 */
const CLOUD = 'M0 14a7 7 0 0 1 5-12 10 10 0 0 1 18 0 7 7 0 0 1 5 12z';

interface HeroProps {
  width?: number;
  height?: number;
  isDark?: boolean;
  style?: CSSProperties;
}

/**
 * Shapes are painted in order, so later ones cover earlier ones: backdrop, clouds, ground, shop,
 * plants. `isDark` changes only the first three; the shop keeps its colours. The plants at 42 and
 * 198 stand 78 units either side of the centre, 120.
 */
export function StorefrontHeroIllustration({ width = 220, height = 160, isDark = false, style }: HeroProps) {
  return (
    <svg aria-hidden="true" viewBox="0 0 240 170" width={width} height={height} style={style}>
      <ellipse cx={120} cy={88} rx={112} ry={76} fill={isDark ? '#1b2540' : '#e6ecfb'} />
      <g fill="#fff" opacity={isDark ? 0.25 : 0.95}>
        <path d={CLOUD} transform="translate(28 40)" />
        <path d={CLOUD} transform="translate(178 28)" />
      </g>
      <rect x={22} y={146} width={196} height={7} rx={3.5} fill={isDark ? '#33405f' : '#c5cfe6'} />
      <rect x={60} y={60} width={120} height={86} fill="#fdfaf3" />
      <rect x={56} y={48} width={128} height={12} rx={4} fill="#12318f" />
      {AWNING_STRIPES.map((stripe) => (
        <path
          key={stripe}
          d={`M${54 + stripe * 22} 60h22v14a11 11 0 0 1-22 0z`}
          fill={stripe % 2 ? '#c9d6fb' : '#2b55d4'}
        />
      ))}
      <rect x={72} y={96} width={52} height={34} rx={4} fill="#bfe0f7" />
      <path d="M98 96v34M72 113h52" stroke="#fdfaf3" strokeWidth={2} />
      <rect x={138} y={96} width={30} height={50} rx={3} fill="#12318f" />
      <circle cx={162} cy={123} r={2} fill="#f6c453" />
      {[42, 198].map((x) => (
        <g key={x} transform={`translate(${x} 146)`}>
          <ellipse cy={-25} rx={10} ry={14} fill="#34a169" />
          <path d="M-9-14H9L6 0H-6z" fill="#c9764a" />
        </g>
      ))}
    </svg>
  );
}

/**
 * The pin comes last so that it lies over the roads. Its tip is at (32, 46), and `style` can
 * override the rounded corners.
 */
export function StoreCardMapThumbnail({ size = 64, style }: { size?: number; style?: CSSProperties }) {
  return (
    <svg aria-hidden="true" viewBox="0 0 64 64" width={size} height={size} style={{ borderRadius: 16, ...style }}>
      <rect width={64} height={64} fill="#e7edf0" />
      <path d="M0 0h17v19H0zM47 45h17v19H47z" fill="#d3e8d6" />
      <path d="M0 20h64M0 45h64M18 0v64M46 0v64" stroke="#fff" strokeWidth={4} />
      <path d="M32 46s-10-11-10-18a10 10 0 0 1 20 0c0 7-10 18-10 18z" fill="#16a34a" />
      <circle cx={32} cy={28} r={3.5} fill="#fff" />
    </svg>
  );
}
