export { StockScreen as default } from '#features/bayloft/stock/stock-screen.tsx';
