export { AssignmentWaitingScreen as default } from '#features/outlets/invitations/assignment-waiting-screen.tsx';
