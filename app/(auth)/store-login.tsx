export { StoreLoginScreen as default } from '#features/auth/shared-till/store-login-screen.tsx';
