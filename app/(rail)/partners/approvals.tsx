export { ApprovalsScreen as default } from '#features/partners/approvals-screen.tsx';
