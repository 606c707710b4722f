// Screens that the app leads to. One that has no file under app/ yet is answered with a plain page.

const PLANNED: Record<string, string> = {
  '(tabs)/': `store`,
  'store/': `assets`,
};

export const PLANNED_SCREENS = Object.entries(PLANNED).flatMap(([folder, names]) =>
  names.split(/\s+/).map((name) => folder + name),
);

/** Titles that can't be derived from the path. */
const TITLES: Record<string, string> = {
  '/merchant': 'Control Centre',
  '/merchant/institutions': 'Buyer institutions',
  '/merchant/roles': 'Role packs',
  '/store': 'Register',
  '/store/cover-customers': 'Assignment',
  '/store/recommended-deletes': 'Recommended for delete',
  '/store/rep-customers': 'Rep Customers',
  '/users': 'Team',
};

export function plannedScreenTitle(pattern: string): string {
  const name = pattern.split('/').findLast((segment) => !segment.startsWith(':')) ?? '';
  return TITLES[pattern] ?? name.charAt(0).toUpperCase() + name.slice(1).replaceAll('-', ' ');
}
