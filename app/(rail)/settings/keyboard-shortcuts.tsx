export { KeyboardShortcutsScreen as default } from '#features/till/shortcuts/editor-screen.tsx';
