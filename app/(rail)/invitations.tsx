export { InvitationsScreen as default } from '#features/outlets/invitations/invitations-screen.tsx';
