/*
 * Turns a fixed table of screens into a row of link chips, each pushing its own path when pressed.
 * The order of the table is the order handed to the chips.
 */
import { LinkChips } from '#features/shared/link-chips.tsx';
import { type Path, router } from '#features/shell/navigation.tsx';
import type { IconName } from '#ui/index.ts';

/**
 * The path also serves as the key of its chip, so a path must not appear twice.
 */
const LINKS: [label: string, icon: IconName, path: Path][] = [
  ['Receive', 'enter-outline', '/bayloft/receive'],
  ['Physical Count', 'clipboard-outline', '/bayloft/count'],
  ['Movements', 'swap-vertical-outline', '/bayloft/movements'],
  ['Low Stock', 'trending-down-outline', '/bayloft/low-stock'],
  ['Opening Stock', 'add-circle-outline', '/bayloft/opening'],
  ['Suppliers', 'people-outline', '/bayloft/suppliers'],
  ['Returns', 'return-down-back-outline', '/bayloft/returns'],
];

/** The menu has one entry for Bayloft; its other screens are reached from here. */
export const BayloftLinks = () => (
  <LinkChips
    label="Bayloft"
    links={LINKS.map(([label, icon, path]) => ({ key: path, label, icon, onPress: () => router.push(path) }))}
  />
);
