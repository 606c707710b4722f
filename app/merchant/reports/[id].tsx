export { MerchantReportRoute as default } from '#features/reports/library/report-routes.tsx';
