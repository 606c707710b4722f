export { OpeningStockScreen as default } from '#features/bayloft/opening/opening-stock-screen.tsx';
