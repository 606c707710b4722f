export { StoreMembersScreen as default } from '#features/auth/shared-till/store-members-screen.tsx';
