export { RolePacksScreen as default } from '#features/merchant/roles/role-packs-screen.tsx';
