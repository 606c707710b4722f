export { OrganisationProfileScreen as default } from '#features/merchant/profile/profile-screen.tsx';
