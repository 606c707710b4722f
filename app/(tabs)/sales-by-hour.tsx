export { SalesByHourScreen as default } from '#features/reports/till/sales-by-hour-screen.tsx';
