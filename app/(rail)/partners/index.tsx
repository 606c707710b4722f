export { PartnersListScreen as default } from '#features/partners/partners-list-screen.tsx';
