// One model serves the rail, the wide side navigation and the drawer.
import type { Path } from '#platform/navigation.ts';
import { menuEntryOf } from '../routing/pages.ts';
import type { NavIconName } from './nav-icons.tsx';

export interface DrawerOption {
  key: string;
  label: string;
  /** A second line under the label. */
  hint?: string;
  icon: NavIconName;
  /** None on an option that only holds children. */
  href?: Path;
  /** Entries that this menu lacks, on whose pages this one is marked instead. */
  standsFor?: Path[];
  /** For a menu that knows by itself where it is. */
  active?: boolean;
  badgeCount?: number;
  children?: DrawerOption[];
}

export interface DrawerSection {
  title?: string;
  options: DrawerOption[];
}

/** `path` is that of the page in view. */
export function isOptionActive(option: DrawerOption, path: string): boolean {
  const { active, href, standsFor = [], children = [] } = option;
  if (active !== undefined) return active;
  const entry = menuEntryOf(path);
  return (
    [href, ...standsFor].some((own) => own && own === entry) || children.some((child) => isOptionActive(child, path))
  );
}
