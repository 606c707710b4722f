export { CheckoutScreen as default } from '#features/till/checkout/checkout-screen.tsx';
