export { FirstNameScreen as default } from '#features/signup/account/first-name-screen.tsx';
