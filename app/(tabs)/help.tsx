export { HelpScreen as default } from '#features/settings/help-screen.tsx';
