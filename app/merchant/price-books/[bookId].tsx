export { PriceBookGridScreen as default } from '#features/merchant/price-books/grid-screen.tsx';
