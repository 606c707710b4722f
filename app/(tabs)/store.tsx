export { POSScreen as default } from '#features/till/register/register-screen.tsx';
