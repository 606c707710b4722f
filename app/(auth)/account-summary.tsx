export { AccountSummaryScreen as default } from '#features/signup/store/account-summary-screen.tsx';
