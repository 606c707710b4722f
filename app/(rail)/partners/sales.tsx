export { PartnerSalesScreen as default } from '#features/partners/sales-screen.tsx';
