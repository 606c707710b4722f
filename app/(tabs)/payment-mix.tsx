export { PaymentMixScreen as default } from '#features/reports/till/payment-mix-screen.tsx';
