export { PhoneScreen as default } from '#features/signup/account/phone-screen.tsx';
