export { PartnersLayout as default } from '#features/partners/partners-frame.tsx';
