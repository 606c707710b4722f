export { FiscalInboxScreen as default } from '#features/sales/fiscal/fiscal-inbox-screen.tsx';
