export { InvitationsScreen as default } from '#features/partners/invitations-screen.tsx';
