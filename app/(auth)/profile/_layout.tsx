export { RailLayout as default } from '#features/shell/chrome/tabs-layout.tsx';
