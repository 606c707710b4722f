export { SalesByCashierScreen as default } from '#features/reports/till/sales-by-cashier-screen.tsx';
