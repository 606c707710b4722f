export { OtpScreen as default } from '#features/signup/account/otp-screen.tsx';
