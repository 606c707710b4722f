import { hasApiStatus } from '#services/cloud/api-error.ts';
import { cloudQuery } from '#services/cloud/query.ts';
import { FISCAL_INBOX_STALE_HOURS, fetchFiscalInbox, mergeFiscalInboxes } from './inbox.ts';

/** One inbox for several outlets. Those at which the user may not see it are left out, and named. */
export const fiscalInboxQuery = cloudQuery({
  name: 'sales/fiscal-inbox',
  async fetch({ storeIds }: { storeIds: string[] }, signal) {
    const fetchOrSkip = (storeId: string) =>
      fetchFiscalInbox(storeId, FISCAL_INBOX_STALE_HOURS, signal).catch((error) => {
        if (storeIds.length > 1 && hasApiStatus(error, 403)) return null;
        throw error;
      });
    const inboxes = await Promise.all(storeIds.map(fetchOrSkip));
    return {
      ...mergeFiscalInboxes(inboxes.filter((inbox) => inbox !== null)),
      refusedStoreIds: storeIds.filter((_, at) => !inboxes[at]),
    };
  },
  failure: 'Fiscal request failed',
});
