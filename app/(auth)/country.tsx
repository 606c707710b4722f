export { CountryScreen as default } from '#features/signup/account/country-screen.tsx';
