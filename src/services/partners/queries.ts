/*
 * Declares the reads of partners and price books as cloud queries, each with its own name and a
 * fetch that takes one object of ids and filters. Every fetch needs a storeId, as the requests go
 * through an outlet. Most pass their arguments on and return the reply as it stands. Two reshape
 * it: partner sales joins two replies into one, and book prices keeps only the rows that have a
 * price.
 */
import { cloudQuery } from '../cloud/query.ts';
import { listAccessRequests, listPartnerInvites, listPartnerJoinRequests } from './invitations.ts';
import {
  getPartner,
  getPartnerBenefits,
  getPartnerSalesLines,
  getPartnerSalesReport,
  listPartnerMembers,
  listPartners,
  type PartnerSalesFilters,
} from './partners-api.ts';
import { getPriceBook, getPriceBookGrid, listPriceBooks } from './price-books-api.ts';

type OfOutlet = { storeId: string };
type OfPartner = OfOutlet & { partnerId: string };
type OfBook = OfOutlet & { bookId: string };

/** Archived ones too. `parentId` "root" gives the top level. */
export const partnersQuery = cloudQuery({
  name: 'partners/list',
  fetch: ({ storeId, parentId }: OfOutlet & { parentId?: string }) =>
    listPartners(storeId, { includeInactive: true, parentId }),
  failure: 'Could not load partners.',
});

export const partnerQuery = cloudQuery({
  name: 'partners/one',
  fetch: ({ storeId, partnerId }: OfPartner) => getPartner(storeId, partnerId),
});

export const partnerMembersQuery = cloudQuery({
  name: 'partners/members',
  // The choice is required, so no caller gets a wider or narrower list by leaving it out.
  fetch: ({ storeId, partnerId, thisOutletOnly }: OfPartner & { thisOutletOnly: boolean }) =>
    listPartnerMembers(storeId, partnerId, { thisOutletOnly }),
});

export const partnerBenefitsQuery = cloudQuery({
  name: 'partners/benefits',
  fetch: ({ storeId, partnerId }: OfPartner) => getPartnerBenefits(storeId, partnerId),
});

export const partnerSalesQuery = cloudQuery({
  name: 'partners/sales',
  // Whatever is not the storeId is a filter. Both requests get the same ones, so the report and
  // its lines cover the same selection.
  async fetch({ storeId, ...filters }: OfOutlet & PartnerSalesFilters) {
    // The two run side by side, and if either fails the whole fetch fails: there is no report
    // without its lines.
    const [report, { lines }] = await Promise.all([
      getPartnerSalesReport(storeId, filters),
      getPartnerSalesLines(storeId, filters),
    ]);
    return { ...report, lines };
  },
});

export const partnerInvitesQuery = cloudQuery({
  name: 'partners/invites',
  fetch: ({ storeId }: OfOutlet) => listPartnerInvites(storeId),
});

export const joinRequestsQuery = cloudQuery({
  name: 'partners/join-requests',
  fetch: ({ storeId }: OfOutlet) => listPartnerJoinRequests(storeId),
});

export const accessRequestsQuery = cloudQuery({
  name: 'partners/access-requests',
  fetch: ({ storeId }: OfOutlet) => listAccessRequests(storeId),
});

export const priceBooksQuery = cloudQuery({
  name: 'partners/price-books',
  // With no activeOnly given, inactive books are listed too.
  fetch: ({ storeId }: OfOutlet) => listPriceBooks(storeId),
  failure: 'Could not load price books.',
});

export const priceBookQuery = cloudQuery({
  name: 'partners/price-book',
  fetch: ({ storeId, bookId }: OfBook) => getPriceBook(storeId, bookId),
});

export const bookPricesQuery = cloudQuery({
  name: 'partners/book-prices',
  // Only null means that the book sets no price. A price of 0 stays in the list.
  fetch: async ({ storeId, bookId }: OfBook) =>
    (await getPriceBookGrid(storeId, bookId)).rows.filter((row) => row.book_price_cents !== null),
});
