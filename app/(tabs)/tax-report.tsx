export { TaxReportScreen as default } from '#features/reports/till/tax-report-screen.tsx';
