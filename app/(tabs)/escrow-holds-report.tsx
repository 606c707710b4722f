export { EscrowHoldsRoute as default } from '#features/reports/orders/order-report-screen.tsx';
