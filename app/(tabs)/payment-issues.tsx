export { PaymentIssuesScreen as default } from '#features/sales/payments/payment-issues-screen.tsx';
