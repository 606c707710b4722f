export { PrinterSettingsScreen as default } from '#features/printing/settings/settings-screen.tsx';
