export { BesideRail as default } from '#features/shell/chrome/tabs-layout.tsx';
