/*
 * Builds the names under which a rep is shown, with an empty string when there is none. The menu
 * takes the first filled of first name, last name and username: shortened for its label, whole for
 * accessibility.
 */
import { type PersonNames, personName } from '#lib/trade/people/person-name.ts';
import { firstText } from '#lib/values.ts';

type RepProfile = PersonNames | null | undefined;

export const FIELD_HOME_ACCOUNT_MENU = {
  profile: 'Profile',
  invitations: 'Invitations',
  theme: 'Theme',
  signOut: 'Sign out',
} as const;

export const fieldRepDisplayName = (rep: RepProfile): string => personName(rep) ?? '';

export const fieldRepProfileName = (rep: RepProfile): string =>
  firstText(rep?.first_name, rep?.last_name, rep?.username) ?? '';

export function truncateFieldRepName(name: string, limit = 10): string {
  // Spreading splits by code point, so a surrogate pair is not cut in half. The ellipsis comes on
  // top of the limit: 'Christopher' has 11 letters and becomes 'Christophe…'.
  const letters = [...name.trim()];
  return letters.slice(0, limit).join('') + (letters.length > limit ? '…' : '');
}

export const fieldRepProfileShortName = (rep: RepProfile): string => truncateFieldRepName(fieldRepProfileName(rep));

export function fieldHomeProfileMenuCopy(rep: RepProfile): { label: string; accessibilityLabel: string } {
  const labelled = (name: string) => [FIELD_HOME_ACCOUNT_MENU.profile, name].filter(Boolean).join(': ');
  return { label: labelled(fieldRepProfileShortName(rep)), accessibilityLabel: labelled(fieldRepProfileName(rep)) };
}
