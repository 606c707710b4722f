export { LowStockScreen as default } from '#features/bayloft/stock/low-stock-screen.tsx';
