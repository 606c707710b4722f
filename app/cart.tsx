export { CartScreen as default } from '#features/till/cart/cart-screen.tsx';
