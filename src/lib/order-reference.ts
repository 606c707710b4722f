/** What people call an order: the last six letters or digits of its id. */
export const formatShortOrderReference = (id: string): string =>
  (id.replace(/[^a-z0-9]/gi, '') || id).slice(-6).toUpperCase();
