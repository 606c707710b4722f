export { MembersScreen as default } from '#features/partners/members-screen.tsx';
