export { OwnerWizardScreen as default } from '#features/outlets/wizard/owner-wizard-screen.tsx';
