export { LoginScreen as default } from '#features/auth/sign-in/login-screen.tsx';
