/*
 * Wraps the report loaders in cloudQuery and gives each a name. The caller passes one argument
 * object, which fetch takes apart and hands on as separate parameters; where fetch receives a
 * signal, it passes that along too. Only the catalogue has an offline reader, which answers from
 * the cached copy.
 */
import { cloudQuery } from '#services/cloud/query.ts';
import { fetchMerchantReportData, type ReportQuery } from './api.ts';
import {
  getMerchantReportCatalog,
  type MerchantReportCatalog,
  readCachedMerchantReportCatalog,
} from './merchant-catalog.ts';
import { type DayRange, getAgreedPricesReport, getSalesComparison, listListingExceptions } from './outlet-reports.ts';

export const merchantReportCatalogQuery = cloudQuery<{ merchantId: string }, MerchantReportCatalog | null>({
  name: 'reports/library',
  fetch: ({ merchantId }) => getMerchantReportCatalog(merchantId),
  offline: async ({ merchantId }) => readCachedMerchantReportCatalog(merchantId),
});

export const merchantReportQuery = cloudQuery({
  name: 'reports/data',
  fetch: (asked: { merchantId: string; reportId: string; query: ReportQuery }, signal) =>
    fetchMerchantReportData(asked.merchantId, asked.reportId, asked.query, signal),
  failure: 'Could not load this report.',
});

type OfOutlet = { storeId: string };

export const listingExceptionsQuery = cloudQuery({
  name: 'reports/listing-exceptions',
  fetch: ({ storeId }: OfOutlet, signal) => listListingExceptions(storeId, signal),
  failure: 'Could not load this report.',
});

/**
 * With storeId taken out, what is left of the argument is the day range, which the loader expects
 * as an object of its own.
 */
export const agreedPricesQuery = cloudQuery({
  name: 'reports/agreed-prices',
  fetch: ({ storeId, ...range }: OfOutlet & DayRange, signal) => getAgreedPricesReport(storeId, range, signal),
});

export const salesComparisonQuery = cloudQuery({
  name: 'reports/sales-comparison',
  fetch: ({ storeId, ...range }: OfOutlet & DayRange, signal) => getSalesComparison(storeId, range, signal),
});
