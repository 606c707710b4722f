export { BusinessVerificationScreen as default } from '#features/verification/business-verification-screen.tsx';
