export { AccountCompleteScreen as default } from '#features/signup/account/account-complete-screen.tsx';
