export { UsersScreen as default } from '#features/merchant/team/users-screen.tsx';
