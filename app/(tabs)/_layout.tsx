export { TabsLayout as default } from '#features/shell/chrome/tabs-layout.tsx';
