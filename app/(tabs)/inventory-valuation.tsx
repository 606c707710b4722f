export { StockValuationScreen as default } from '#features/reports/till/stock-valuation-screen.tsx';
