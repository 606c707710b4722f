/** Titles that can't be derived from the path. */
const TITLES: Record<string, string> = {
  '/agent-map': 'Rep map',
  '/bayloft': 'Stocks',
  '/categories': 'Shelf Labels',
  '/inventory-isolation': 'Isolation Depot',
  '/merchant': 'Control Centre',
  '/merchant/field-stock': 'Van Inventory',
  '/merchant/institutions': 'Buyer institutions',
  '/merchant/roles': 'Role packs',
  '/store': 'Register',
  '/store/branding': 'Store branding',
  '/store/cover-customers': 'Assignment',
  '/store/recommended-deletes': 'Recommended for delete',
  '/store/field-plan': 'Field Activities',
  '/store/field-stock': 'Van Inventory',
  '/store/rep-customers': 'Rep Customers',
  '/users': 'Team',
};

/** For the browser's tab, and for a page that is refused. */
export function titleOf(pattern: string): string {
  const name = pattern.split('/').findLast((segment) => !segment.startsWith(':')) ?? '';
  return TITLES[pattern] ?? name.charAt(0).toUpperCase() + name.slice(1).replaceAll('-', ' ');
}
