/*
 * Turns an icon's name into a drawing. `NavIcon` sends the three names that are the navigation's
 * own to their components and everything else to the kit's `Icon`.
 */
import { Icon, type IconName } from '#ui/index.ts';

/** An icon of the kit, or one of the navigation's own drawings. */
export type NavIconName = IconName | 'nav-sales' | 'nav-inventory' | 'nav-van';

/**
 * Top edges of shelves 2.8 high: the first reaches from 3.2 to 6, the second from 10.6 to 13.4.
 */
const SHELVES = [3.2, 10.6, 18];
/**
 * Upper left corners. A box is 4.6 high, so one at 6.6 ends at 11.2, slightly inside the shelf at
 * 10.6, and seems to stand on it.
 */
const BOXES = [
  [4.4, 6.6],
  [11.6, 6.6],
  [4.4, 14],
  [11.6, 14],
] as const;

/** As large as the kit's icons beside them. */
function boxOf(size: number) {
  // `--signs` is a factor without a unit: at 1.25 a size of 20 becomes 25px.
  const side = `calc(${size}px * var(--signs))`;
  return { width: side, height: side };
}

export function InventoryNavIcon({ size = 20 }: { size?: number }) {
  return (
    <svg aria-hidden="true" data-icon="inventory" style={boxOf(size)} viewBox="0 0 24 24" fill="currentColor">
      {SHELVES.map((y) => (
        <rect key={y} x={3} y={y} width={18} height={2.8} />
      ))}
      {BOXES.map(([x, y]) => (
        <g key={`${x} ${y}`} transform={`translate(${x} ${y})`}>
          <rect width={5.8} height={4.6} />
          <rect x={1.28} y={0.35} width={3.25} height={0.83} fill="var(--surface)" />
        </g>
      ))}
    </svg>
  );
}

/** Two shopping bags, the left one ticked. */
export function SalesNavIcon({ size = 20 }: { size?: number }) {
  return (
    <svg
      aria-hidden="true"
      data-icon="sales"
      style={boxOf(size)}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      <path d="M5 7.5V6a2.75 2.75 0 0 1 5.5 0v1.5M15 12.5V9a2.25 2.25 0 0 1 4.5 0v3.5M13 10.5h8.5l.75 10h-10.5z" />
      <path d="M2.5 7.5H13v2l-1 9H1.75z" fill="currentColor" />
      <path d="m4.75 13.2 1.9 1.9 3.1-3.8" stroke="var(--icon-ground, var(--surface))" />
      <circle cx={15} cy={13.2} r={0.6} strokeWidth={1.2} />
      <circle cx={19.5} cy={13.2} r={0.6} strokeWidth={1.2} />
    </svg>
  );
}

/**
 * Has no default size, unlike the two drawings above, so `Icon` decides when none is given.
 */
export const VanInventoryIcon = ({ size, focused }: { size?: number; focused?: boolean }) => (
  <Icon name={focused ? 'truck' : 'truck-outline'} size={size} />
);

export function NavIcon({ name, size, focused }: { name: NavIconName; size?: number; focused?: boolean }) {
  if (name === 'nav-sales') return <SalesNavIcon size={size} />;
  if (name === 'nav-inventory') return <InventoryNavIcon size={size} />;
  if (name === 'nav-van') return <VanInventoryIcon size={size} focused={focused} />;
  // Only an `IconName` is left here. A new name of the navigation's own needs its check above this
  // line.
  return <Icon name={name} size={size} />;
}
