/*
 * Builds the link to a customer's page and picks where Back leads when that page needs a fallback.
 */
import { type Path, pathOf } from '#platform/navigation.ts';

interface DetailOptions {
  tab?: 'credit' | 'details';
  recordPayment?: boolean;
  purpose?: 'lookup';
  visitId?: string | null;
  returnToHub?: boolean;
}

/**
 * Options that are off become undefined instead of false or 0. The tab is written only for
 * 'credit', as the route falls back to details, and a blank visitId is dropped.
 */
export const buildCustomerDetailHref = (id: string, options: DetailOptions = {}): Path =>
  pathOf({
    pathname: '/customer/[id]',
    params: {
      id: id.trim(),
      tab: options.tab === 'credit' ? 'credit' : undefined,
      recordPayment: options.recordPayment ? 1 : undefined,
      purpose: options.purpose,
      visitId: options.visitId?.trim() || undefined,
      returnToHub: options.returnToHub ? 1 : undefined,
    },
  });

export const CUSTOMER_DETAIL_BACK_FALLBACK = '/(tabs)/customers';
export const CUSTOMER_DETAIL_HUB_BACK_FALLBACK = '/(tabs)/stop-hub';

export const customerDetailBackFallback = (returnToHub?: boolean): Path =>
  returnToHub ? CUSTOMER_DETAIL_HUB_BACK_FALLBACK : CUSTOMER_DETAIL_BACK_FALLBACK;
