import { FIELD_REPORTS } from './field-reports.ts';
import { FULFILMENT_REPORTS } from './fulfillment-reports.ts';
import { MONEY_REPORTS } from './money-reports.ts';
import { pivotReport } from './pivot.ts';
import { SALES_REPORTS } from './sales-reports.ts';
import type { ReportReader } from './scope.ts';
import { STOCK_REPORTS } from './stock-reports.ts';

const REPORTS = {
  ...SALES_REPORTS,
  ...MONEY_REPORTS,
  ...STOCK_REPORTS,
  ...FULFILMENT_REPORTS,
  ...FIELD_REPORTS,
  pivot_builder: pivotReport,
} satisfies Record<string, ReportReader>;

export type ReadReportId = keyof typeof REPORTS;

/** By report id. A report's title and right stand in the catalog, the fields of its rows in `report-rows.ts`. */
export const READERS: Record<string, ReportReader> = REPORTS;
