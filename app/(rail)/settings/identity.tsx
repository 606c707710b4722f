export { IdentityScreen as default } from '#features/verification/identity-screen.tsx';
