export { SlowStockScreen as default } from '#features/reports/till/slow-stock-screen.tsx';
