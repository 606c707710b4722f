export { AgreedPricesReportScreen as default } from '#features/reports/library/agreed-prices-screen.tsx';
