export { MerchantReportsIndexScreen as default } from '#features/reports/library/index-screen.tsx';
