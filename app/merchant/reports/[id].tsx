export { MerchantReportRoute as default } from '#features/reports/library/artifact-screen.tsx';
