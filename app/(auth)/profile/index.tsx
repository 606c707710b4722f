export { ProfileScreen as default } from '#features/auth/profile/profile-screen.tsx';
